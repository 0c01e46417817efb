#include "client/texture/unlocked_fill.h"

#include <algorithm>
#include <utility>

PrivateLevel::PrivateLevel(ContextRecord* context, const TextureObject* texture, int level, std::size_t bytes)
    : ctx(context), index(level), copy(*texture) {
  std::copy_n(texture->levels, ctx->limits.textureLevels, levels);
  copy.levels = levels;
  levels[index].image = ctx->imports.malloc(bytes);
  levels[index].savedImage = nullptr;
}

PrivateLevel::~PrivateLevel() {
  ctx->imports.free(levels[index].image);
  ctx->imports.free(levels[index].savedImage);
}

void PrivateLevel::cropTo(const TexelRegion& region) {
  level().width = region.width;
  level().height = region.height;
  level().depth = region.depth;
  level().border = 0;
}

void swapFilledImages(TextureLevel& level, const TextureLevel& before, TextureLevel& filled) {
  if (level.image != before.image || level.imageSize != before.imageSize || level.format != before.format ||
      level.width != before.width || level.height != before.height || level.border != before.border)
    return;
  std::swap(level.image, filled.image);
  std::swap(level.savedImage, filled.savedImage);
}
