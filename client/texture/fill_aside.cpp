#include "client/texture/fill_aside.h"

#include <algorithm>
#include <utility>

AsideLevel::AsideLevel(ContextRecord* context, const TextureObject* texture, int level, std::size_t bytes)
    : ctx(context), index(level), copy(*texture) {
  std::copy_n(texture->levels, ctx->limits.textureLevels, levels);
  copy.levels = levels;
  levels[index].image = ctx->imports.malloc(bytes);
  levels[index].savedImage = nullptr;
}

AsideLevel::~AsideLevel() { ctx->imports.free(levels[index].image); }

void AsideLevel::cutTo(const TexelRegion& region) {
  level().width = region.width;
  level().height = region.height;
  level().depth = region.depth;
  level().border = 0;
}

void takeOver(TextureObject* texture, TextureLevel* const face, const TextureLevel& before, AsideLevel& aside) {
  texture->levels = face;
  TextureLevel &now = face[aside.index], &filled = aside.level();
  if (now.image != before.image || now.imageSize != before.imageSize || now.format != before.format ||
      now.width != before.width || now.height != before.height || now.border != before.border)
    return;
  std::swap(now.image, filled.image);
  std::copy_n(filled.averageColor, 4, now.averageColor);
  now.averageColorValid = filled.averageColorValid;
  texture->compression = aside.copy.compression;
}
