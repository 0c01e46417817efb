// The textures of the emulation, which no application can name.
#include <cstring>
#include <vector>

#include "client/chip/programs/aa_stipple.h"
#include "client/context/context.h"
#include "client/context/texture/texture_levels.h"

namespace {

void setFilter(ContextRecord* ctx, TextureObject* texture) {
  texture->parameters.minFilter = texture->parameters.magFilter = GL_NEAREST;
  if (ctx->chip.updateMinFilter) ctx->chip.updateMinFilter(ctx, texture, GL_NEAREST);
  if (ctx->chip.updateMagFilter) ctx->chip.updateMagFilter(ctx, texture, GL_NEAREST);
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
  setFilter(ctx, texture);
  if (!texture->createLevel(ctx, texture, 0, GL_INTENSITY8, record.width, record.height, record.depth, 0,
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
  const auto size = static_cast<std::size_t>(record.width) * static_cast<std::size_t>(record.height);
  // What has no picture covers everything.
  std::vector<std::uint8_t> texels(size * static_cast<std::size_t>(record.depth), 0xFF);
  const auto slice = [&](std::size_t number) {
    return StippleSlice{texels.data() + (record.depth > 1 ? number * size : 0), record.width, record.height};
  };
  if (needs.points) __TavikAAStippleFillPointSlice(slice(0), needs, record.pointScale);
  if (needs.lines()) __TavikAAStippleFillLineSlice(slice(1), needs, record.lineScale);
  if (needs.polygons) __TavikAAStippleFillPolygonSlice(slice(2), needs, record.origin);
  fillLevel(ctx, record.texture, 0, GL_LUMINANCE, GL_UNSIGNED_BYTE, texels.data());
  ctx->texture.manager.updateRegion(ctx, record.texture, 0, 0, 0, 0, 0, record.width, record.height, record.depth);
}
