#include "client/context/texture/texture_levels.h"

#include <algorithm>
#include <utility>

#include "client/context/entry/device.h"
#include "client/context/texture/current_face.h"
#include "client/context/texture/texture_marks.h"
#include "client/context/texture/texture_targets.h"
#include "client/texture/texel_copies.h"

namespace {

const TexelFormat* lookUp(ContextRecord* ctx, GLint internalFormat, GLenum type, GLenum format, GLenum* baseFormat) {
  return __glDevice->lookupTextureFormat(ctx, internalFormat, type, format, baseFormat,
                                         ctx->options.textureOptimisation);
}

std::size_t plainSize(const TexelFormat* format, int width, int height, int depth) {
  const std::size_t texels = std::size_t(width) * std::size_t(height) * std::size_t(depth);
  return texels * ((static_cast<std::size_t>(format->texelBits) + 7) / 8) + 1;
}

std::size_t sizeOf(const TexelFormat* format, int width, int height, int depth) {
  if (!format->compressed()) return plainSize(format, width, height, depth);
  return blocksSize(width, height, format->alphaBits) * std::size_t(std::max(depth, 1));
}

TexelFetchProc fetchOf(const TexelFormat* format, int dimension, int border) {
  if (dimension > 2) return border ? format->fetch3DBorder : format->fetch3D;
  return border ? format->fetch2DBorder : format->fetch2D;
}

void setSizes(TextureLevel& level, int width, int height, int depth, int border) {
  level.width = width;
  level.height = height;
  level.depth = depth;
  level.border = border;
  level.innerWidth = width - 2 * border;
  level.innerHeight = height - 2 * border;
  level.innerDepth = depth - 2 * border;
  level.innerWidthF = static_cast<float>(level.innerWidth);
  level.innerHeightF = static_cast<float>(level.innerHeight);
  level.innerDepthF = static_cast<float>(level.innerDepth);
  level.widthLog2 = __glFloorLog2(static_cast<std::uint32_t>(level.innerWidth));
  level.heightLog2 = __glFloorLog2(static_cast<std::uint32_t>(level.innerHeight));
  level.depthLog2 = __glFloorLog2(static_cast<std::uint32_t>(level.innerDepth));
}

void freeImages(ContextRecord* ctx, TextureLevel& level) {
  for (void** image : {&level.image, &level.savedImage, &level.normalCopy}) {
    ctx->imports.free(*image);
    *image = nullptr;
  }
}

void emptyLevel(ContextRecord* ctx, TextureObject* texture, TextureLevel& level) {
  freeImages(ctx, level);
  level = {.internalFormat = 1, .fetch = nop};
  texture->mipmapComplete = false;
  if (&level == texture->levels) texture->baseComplete = false;
}

void setFormat(TextureLevel& level, const TexelFormat* format, int dimension) {
  level.format = format;
  level.texelBits = format->texelBits;
  level.texelBytes = format->texelBits / 8;
  level.compressed = format->compressed();
  level.fetch = fetchOf(format, dimension, level.border);
}

// A proxy's level has no image. It only records whether one would be supported.
void* describeLevel(ContextRecord* ctx, TextureObject* texture, int index, GLint internalFormat, int width, int height,
                    int depth, int border, int limit, bool deep) {
  TextureLevel& level = texture->levels[index];
  GLenum baseFormat = 0;
  const TexelFormat* format =
      lookUp(ctx, internalFormat, texture->requestedType, texture->requestedFormat, &baseFormat);
  const auto tooLarge = [&](int size) { return (std::int64_t{size - 2 * border} << index) > limit; };
  level = {.internalFormat = 0, .fetch = nop};
  if (!format || tooLarge(width) || tooLarge(height) || (deep && tooLarge(depth))) return nullptr;
  setSizes(level, width, height, depth, border);
  level.internalFormat = static_cast<GLenum>(internalFormat);
  level.baseFormat = baseFormat;
  level.format = format;
  level.compressed = format->compressed();
  return nullptr;
}

}  // namespace

void noteBaseLevel(ContextRecord* ctx, TextureObject* texture) {
  const int index = texture->parameters.clampedBaseLevel;
  TextureLevel* const levels = texture->faces[firstFace(texture)];
  if (!levels[index].image || texture->complete) return;
  texture->levelCount = mipmapEnd(levels, index);
  texture->format = levels[index].format;
  if (ctx->chip.initMipMap) ctx->chip.initMipMap(ctx, texture, &levels[index]);
}

GLint uncompressedFormat(GLint internalFormat) {
  switch (internalFormat) {
    case GL_RGB_S3TC:
    case GL_RGB4_S3TC:
    case GL_COMPRESSED_RGB_S3TC_DXT1_EXT:
    case GL_COMPRESSED_RGB:
      return GL_RGB;
    case GL_RGBA_S3TC:
    case GL_RGBA4_S3TC:
    case GL_COMPRESSED_RGBA_S3TC_DXT1_EXT:
    case GL_COMPRESSED_RGBA_S3TC_DXT3_EXT:
    case GL_COMPRESSED_RGBA_S3TC_DXT5_EXT:
    case GL_COMPRESSED_RGBA:
      return GL_RGBA;
    case GL_COMPRESSED_LUMINANCE_ALPHA_NOLT_ZOX:
      return GL_LUMINANCE_ALPHA;
    default:
      return internalFormat;
  }
}

void fillLevel(ContextRecord* ctx, TextureObject* texture, int level, GLenum format, GLenum type, const void* pixels) {
  const TextureLevel& to = texture->levels[level];
  PixelSpanInfo info{};
  __glInitTexSourceUnpack(ctx, &info, to.width, texture->dimension > 1 ? to.height : 1,
                          texture->dimension > 2 ? to.depth : 1, format, type, pixels, 1);
  __glInitTexImageStore(ctx, &info, texture, level);
  copyTexels(ctx, &info, false);
}

void restoreUncompressed(ContextRecord* ctx, TextureObject* texture) {
  if (!texture->forceCompressed) return;
  for (int i = 0; i < ctx->limits.textureLevels; i++) {
    TextureLevel& level = texture->levels[i];
    if (!level.image || !level.savedImage) continue;
    ctx->imports.free(level.image);
    level.image = std::exchange(level.savedImage, nullptr);
    level.imageSize = std::exchange(level.savedImageSize, 0);
    level.internalFormat = level.sourceInternalFormat;
    setFormat(level, std::exchange(level.savedFormat, nullptr), texture->dimension);
    if (ctx->chip.initMipMap) ctx->chip.initMipMap(ctx, texture, &level);
  }
  noteBaseLevel(ctx, texture);
  texture->forceCompressed = false;
  ctx->texture.manager.removeResident(ctx, texture);
  markParameters(ctx, texture);
}

extern "C" {

void* __glTextureCreateLevel(ContextRecord* ctx, TextureObject* texture, int index, GLint internalFormat, int width,
                             int height, int depth, int border, int dimension) {
  TextureLevel& level = texture->levels[index];
  if (2 * border >= std::min({width, height, depth})) {
    if (std::min({width, height, depth}) < 0) __glSetError(GL_INVALID_VALUE);
    emptyLevel(ctx, texture, level);
    return nullptr;
  }
  const auto full = [&](int size) { return std::int64_t{size - 2 * border} << index; };  // size of level 0
  const Limits& limits = ctx->limits;
  const bool rectangle = isRectangle(texture->targetIndex);
  const std::int64_t largest = std::max({full(width), full(height), full(depth)});
  if (largest > limits.textureSize || (rectangle && std::max(full(width), full(height)) > limits.rectangleSize)) {
    __glSetError(GL_INVALID_VALUE);
    return nullptr;
  }

  GLenum baseFormat = 0, savedBase = 0;
  const TexelFormat* format =
      lookUp(ctx, internalFormat, texture->requestedType, texture->requestedFormat, &baseFormat);
  const TexelFormat* savedFormat = texture->forceCompressed
                                       ? lookUp(ctx, static_cast<GLint>(texture->internalFormat),
                                                texture->requestedType, texture->requestedFormat, &savedBase)
                                       : nullptr;
  if (!format || (texture->forceCompressed && !savedFormat)) {
    __glSetError(GL_INVALID_ENUM);
    return nullptr;
  }

  freeImages(ctx, level);
  level = {.internalFormat = 1, .fetch = nop};
  resetCompleteness(texture);
  void* image = ctx->imports.realloc(nullptr, sizeOf(format, width, height, depth));
  void* savedImage =
      savedFormat ? ctx->imports.realloc(nullptr, plainSize(savedFormat, width, height, depth)) : nullptr;
  if (!image || (savedFormat && !savedImage)) {
    ctx->imports.free(image);
    ctx->imports.free(savedImage);
    __glSetError(GL_OUT_OF_MEMORY);
    return nullptr;
  }

  level.image = image;
  level.imageSize = sizeOf(format, width, height, depth);
  level.savedImage = savedImage;
  level.savedImageSize = savedFormat ? plainSize(savedFormat, width, height, depth) : 0;
  level.savedFormat = savedFormat;
  setSizes(level, width, height, depth, border);
  level.internalFormat = static_cast<GLenum>(internalFormat);
  level.sourceInternalFormat = texture->internalFormat;
  level.baseFormat = baseFormat;
  setFormat(level, format, dimension);
  texture->format = format;
  texture->levelCount = mipmapEnd(texture->levels, index);
  return image;
}

void* __glTextureCreateProxyLevel(ContextRecord* ctx, TextureObject* texture, int level, GLint internalFormat,
                                  int width, int height, int depth, int border, int) {
  const int limit = isRectangle(texture->targetIndex) ? ctx->limits.rectangleSize : ctx->limits.textureSize;
  return describeLevel(ctx, texture, level, internalFormat, width, height, depth, border, limit, true);
}

void* __glTextureCreateCubeMapProxyLevel(ContextRecord* ctx, TextureObject* texture, int level, GLint internalFormat,
                                         int width, int height, int depth, int border, int) {
  return describeLevel(ctx, texture, level, internalFormat, width, height, depth, border, ctx->limits.cubeMapSize,
                       false);
}

}  // extern "C"
