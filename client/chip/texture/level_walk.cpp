// Uploads textures with slices or faces.
#include <algorithm>

#include "client/chip/texture/level_memory.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/context.h"

namespace {

struct Place {
  std::uint32_t chip;
  std::uint8_t* cpu;  // null: the CPU cannot access it

  void advance(std::uint32_t bytes) {
    chip += bytes;
    if (cpu) cpu += bytes;
  }
  void storeIn(TextureLevel& level) const {
    level.chipAddress = chip;
    level.cpuAddress = cpu;
  }
};

struct LevelRange {
  int first, last;
  explicit LevelRange(const TextureObject* texture) : first(texture->parameters.clampedBaseLevel), last(first) {
    if (texture->parameters.usesMipmaps()) last = std::min(texture->levelCount - 1, texture->parameters.maxLevel);
  }
  int count() const { return std::max(last - first + 1, 0); }
};

// Uploads `image` as the level's texels, to the address `to`.
void send(ContextRecord* ctx, TextureObject* texture, TextureLevel level, int index, void* image, const Place& to) {
  const TexelBox& box = level.dirty;
  level.image = image;
  to.storeIn(level);
  if (level.upload && !level.upload(ctx, texture, &level, index, box.x, box.y, box.width, box.height))
    texture->uploadFailed = true;
}

void forgetChanges(TextureLevel& level) { level.dirty = {0, 0, 0, level.width, level.height, level.depth}; }

}  // namespace

extern "C" {

int __TavikCopy3DTextureToCache(ContextRecord* ctx, TextureObject* texture, std::uint32_t chipAddress,
                                void* cpuAddress) {
  const LevelRange range(texture);
  Place next{chipAddress, static_cast<std::uint8_t*>(cpuAddress)};
  LevelSize smallest{};
  __TavikCalcTextureMinDims(texture, &texture->levels[range.first], &smallest.width, &smallest.height);
  for (int index = range.first; index <= range.last; ++index) {
    TextureLevel& level = texture->levels[index];
    const std::uint32_t onChip = sliceBytes(level, smallest);
    const std::size_t inSystem =
        std::size_t(level.width) * std::size_t(level.height) * std::size_t(level.texelBits) / 8;
    auto* const image = static_cast<std::uint8_t*>(level.image);
    const Place start = next;
    start.storeIn(level);
    ctx->chip.updateMipOffset(texture, &level);
    const TexelBox box = level.dirty;
    next.advance(onChip * std::uint32_t(box.z));
    for (int z = box.z; z < box.z + box.depth && image; ++z, next.advance(onChip))
      send(ctx, texture, level, index, image + inSystem * std::size_t(z), next);
    forgetChanges(level);
    next = start;
    next.advance(onChip * std::uint32_t(std::max(level.depth, 1)));
  }
  texture->levelsOnChip = range.count();
  return range.first;
}

int __TavikCopyCubeMapTextureToCache(ContextRecord* ctx, TextureObject* texture, std::uint32_t chipAddress,
                                     void* cpuAddress) {
  const LevelRange range(texture);
  Place next{chipAddress, static_cast<std::uint8_t*>(cpuAddress)}, nextCopy = next;
  if (texture->normalCube) {
    texture->normalCubeOffset = __TavikCalcTextureSize(ctx, texture) / 2;
    nextCopy.advance(texture->normalCubeOffset);
  }
  LevelSize smallest{};
  __TavikCalcTextureMinDims(texture, &texture->faces[1][range.first], &smallest.width, &smallest.height);
  for (int index = range.first; index <= range.last; ++index)
    for (int face = 1; face < texture->faceCount; ++face) {
      TextureLevel& level = texture->faces[face][index];
      const std::uint32_t onChip = sliceBytes(level, smallest);
      if (texture->normalCube && !level.normalCopy) texture->normalCube = false;
      if (texture->normalCube) {
        send(ctx, texture, level, index, level.normalCopy, nextCopy);
        nextCopy.advance(onChip);
      }
      next.storeIn(level);
      if (face == 1) ctx->chip.updateMipOffset(texture, &level);
      send(ctx, texture, level, index, level.image, next);
      forgetChanges(level);
      next.advance(onChip);
    }
  texture->levelsOnChip = range.count();
  return range.first;
}
}
