// Textures of the stipple emulation, which applications cannot name.
#include <bit>
#include <cmath>
#include <vector>

#include "client/chip/programs/aa_stipple.h"
#include "client/context/context.h"
#include "client/context/texture/texture_levels.h"

namespace {

void setFilter(ContextRecord* ctx, TextureObject* texture, GLenum smaller) {
  texture->parameters.minFilter = smaller;
  texture->parameters.magFilter = GL_NEAREST;
  if (ctx->chip.updateMinFilter) ctx->chip.updateMinFilter(ctx, texture, smaller);
  if (ctx->chip.updateMagFilter) ctx->chip.updateMagFilter(ctx, texture, GL_NEAREST);
}

// The smallest level is for points of one pixel.
int levelsOf(const StippleRecord& record) {
  return record.needs.pointsOfAllSizes ? std::countr_zero(static_cast<unsigned>(record.width / pointLevelTexels)) + 1
                                       : 1;
}

void fillPointLevels(ContextRecord* ctx, const StippleRecord& record) {
  for (int i = 0; i < levelsOf(record); ++i) {
    const int size = record.width >> i;
    std::vector<std::uint8_t> texels(static_cast<std::size_t>(size) * static_cast<std::size_t>(size));
    fillPointLevel({texels.data(), size, size});
    fillLevel(ctx, record.texture, i, GL_LUMINANCE, GL_UNSIGNED_BYTE, texels.data());
    ctx->texture.manager.updateRegion(ctx, record.texture, i, 0, 0, 0, 0, size, size, 1);
  }
}

}  // namespace

TextureObject* __TavikAAStippleCreateTexture(ContextRecord* ctx, StippleRecord& record) {
  const bool deep = record.depth > 1;
  TextureObject* texture = ctx->texture.manager.create(ctx, 0, deep ? TEXTURE_3D : TEXTURE_2D);
  if (!texture) return nullptr;
  texture->refCount = 1;
  texture->requestedType = GL_UNSIGNED_BYTE;
  texture->requestedFormat = GL_LUMINANCE;
  texture->internalFormat = GL_INTENSITY8;
  const int levels = levelsOf(record);
  if (levels > 1) {
    texture->parameters.maxLevel = texture->parameters.clampedMaxLevel = levels - 1;
    texture->parameters.lodBias = -std::log2(static_cast<float>(pointLevelTexels));
  }
  setFilter(ctx, texture, levels > 1 ? GL_NEAREST_MIPMAP_LINEAR : GL_NEAREST);
  for (int i = 0; i < levels; ++i)
    if (!texture->createLevel(ctx, texture, i, GL_INTENSITY8, record.width >> i, record.height >> i, record.depth, 0,
                              texture->dimension)) {
      ctx->texture.manager.free(ctx, texture);
      return nullptr;
    }
  record.texture = texture;
  fillStippleTexture(ctx, record);
  return texture;
}

void fillStippleTexture(ContextRecord* ctx, StippleRecord& record) {
  const StippleNeeds& needs = record.needs;
  if (needs.pointsOfAllSizes && !record.ofPoints) return fillPointLevels(ctx, record);
  const auto size = static_cast<std::size_t>(record.width) * static_cast<std::size_t>(record.height);
  // Slices without an image have full coverage.
  std::vector<std::uint8_t> texels(size * static_cast<std::size_t>(record.depth), 0xFF);
  const auto slice = [&](std::size_t number) {
    return StippleSlice{texels.data() + (record.depth > 1 ? number * size : 0), record.width, record.height};
  };
  if (needs.points && !record.ofPoints) __TavikAAStippleFillPointSlice(slice(0), needs, record.pointScale);
  if (needs.lines()) __TavikAAStippleFillLineSlice(slice(1), needs, record.lineScale);
  if (needs.polygons) __TavikAAStippleFillPolygonSlice(slice(2), needs, record.origin);
  fillLevel(ctx, record.texture, 0, GL_LUMINANCE, GL_UNSIGNED_BYTE, texels.data());
  ctx->texture.manager.updateRegion(ctx, record.texture, 0, 0, 0, 0, 0, record.width, record.height, record.depth);
}
