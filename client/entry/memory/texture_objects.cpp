// Creates and frees texture objects.
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <new>

#include "client/context/context.h"
#include "client/context/entry/locks.h"
#include "client/context/texture/current_face.h"
#include "client/context/texture/newest_texels.h"
#include "client/context/texture/texel_format.h"
#include "client/context/texture/texture_levels.h"
#include "client/context/texture/texture_targets.h"
#include "client/entry/memory/managed_surface.h"
#include "client/entry/screens/screen.h"

namespace {

constexpr std::size_t objectAlignment = 128;

// How many levels does a texture have that has an image of this size at `index`?
int levelsFor(int index, int width, int height, int depth, int border) {
  const int largest = std::max({width, height, depth}) - 2 * border;
  return index + std::bit_width(static_cast<unsigned>(std::max(largest, 0)));
}

// The copy in chip memory no longer fits: it is allocated and uploaded again for the next draw.
void* createManagedLevel(ContextRecord* ctx, TextureObject* texture, int index, GLint internalFormat, int width,
                         int height, int depth, int border, int dimension) {
  // Generated levels beyond those of a smaller image stay as they are, also those that are still pending.
  if (levelsFor(index, width, height, depth, border) < mipmapEnd(texture->levels, texture->parameters.clampedBaseLevel))
    generatePendingLevels(ctx, texture);
  if (!ctx->options.softwareRendering) ctx->texture.manager.removeResident(ctx, texture);
  void* image = __glTextureCreateLevel(ctx, texture, index, internalFormat, width, height, depth, border, dimension);
  TextureLevel& level = texture->levels[index];
  if (!image || !level.format) return image;
  noteNewLevel(texture, level);
  level.texelBits = level.format->texelBits;
  level.texelBytes = level.texelBits / 8;
  level.compressed = level.format->compressed();
  level.upload = ctx->chip.loadTexture;
  if (ctx->chip.initMipMap) ctx->chip.initMipMap(ctx, texture, &level);
  if (index != texture->parameters.clampedBaseLevel || texture->faceCount > 1) noteBaseLevel(ctx, texture);
  return image;
}

TextureLevelProc levelProcOf(int target) {
  if (target == PROXY_TEXTURE_CUBE_MAP) return __glTextureCreateCubeMapProxyLevel;
  return textureTargets[target].proxy ? __glTextureCreateProxyLevel : createManagedLevel;
}

bool allocateLevels(ContextRecord* ctx, TextureObject* texture) {
  const auto count = static_cast<std::size_t>(ctx->limits.textureLevels);
  auto* levels = static_cast<TextureLevel*>(
      ctx->imports.calloc(count * static_cast<std::size_t>(texture->faceCount), sizeof(TextureLevel)));
  if (!levels) return false;
  for (int face = 0; face < texture->faceCount; face++)
    texture->faces[face] = levels + count * static_cast<std::size_t>(face);
  texture->levels = texture->faces[firstFace(texture)];
  std::for_each(levels, levels + count * static_cast<std::size_t>(texture->faceCount), [](TextureLevel& level) {
    level.depth = 1;
    level.internalFormat = 1;
  });
  return true;
}

void freeLevels(ContextRecord* ctx, TextureObject* texture) {
  for (int face = 0; face < texture->faceCount; face++)
    for (int i = 0; i < ctx->limits.textureLevels; i++) {
      TextureLevel& level = texture->faces[face][i];
      for (void* image : {level.image, level.savedImage, level.normalCopy}) ctx->imports.free(image);
    }
  ctx->imports.free(texture->faces[0]);
}

void forgetInUnits(ContextRecord* ctx, const TextureObject* texture) {
  for (TextureUnitBinding& unit : ctx->texture.unit)
    if (unit.current == texture) unit.current = nullptr;
}

void deleteSurface(ContextRecord* ctx, TextureObject* texture) {
  if (texture->surface && texture->surface->residency == TEXTURE_NEWER_ON_CHIP)
    texture->surface->residency = TEXTURE_CURRENT;  // need not be read back
  ctx->texture.manager.removeResident(ctx, texture);
  const HardwareLockGuard lock(ctx);
  if (texture->surface)  // the end of another context may have freed it meanwhile
    __TNXTexMgrDeleteObject(ctx, &ctx->imports.node->util->screen->driverPrivate()->surfaces, texture->surface);
}

}  // namespace

extern "C" {

TextureObject* __glZOXCreateTexture(ContextRecord* ctx, GLuint name, int target) {
  constexpr std::size_t chipPart = (sizeof(TextureObject) + 15) / 16 * 16;
  const std::size_t size =
      (chipPart + ctx->texture.chipStateSize + objectAlignment - 1) / objectAlignment * objectAlignment;
  auto* memory = static_cast<std::uint8_t*>(std::aligned_alloc(objectAlignment, size));
  if (!memory) return nullptr;
  std::fill_n(memory, size, std::uint8_t{0});
  auto* texture = new (memory) TextureObject{};
  texture->chip = reinterpret_cast<TextureChipState*>(memory + chipPart);
  texture->refCount = 1;
  texture->name = name;
  texture->targetIndex = target;
  texture->dimension = textureTargets[target].dimension;
  texture->faceCount = textureTargets[target].cube ? maxTextureFaces : 1;
  texture->createLevel = levelProcOf(target);
  texture->parameters = initialParameters(ctx, target);
  texture->priority = 1;
  if (!allocateLevels(ctx, texture)) {
    std::free(texture);
    return nullptr;
  }
  if (ctx->chip.initTexParams) ctx->chip.initTexParams(ctx, texture);
  return texture;
}

void __glZOXFreeTexture(ContextRecord* ctx, TextureObject* texture) {
  if (texture->refCount > 0) return;
  if (texture->surface) deleteSurface(ctx, texture);  // with software rendering, only pbuffer textures have one
  freeLevels(ctx, texture);
  forgetInUnits(ctx, texture);
  std::free(texture);
}

}  // extern "C"
