// Queries of texture level parameters and images.

#include "client/context/state/setter.h"
#include "client/context/state/shared_objects.h"
#include "client/context/texture/current_face.h"
#include "client/context/texture/texture_levels.h"
#include "client/dispatch/gl_routines.h"
#include "client/entry/memory/managed_surface.h"
#include "client/state/query_values.h"
#include "client/texture/block_decoding.h"
#include "client/texture/image_checks.h"
#include "client/texture/image_steps.h"
#include "client/texture/texel_copies.h"

namespace {

using Answer = QueryAnswer;

// Null: GL error raised.
TextureObject* findTexture(ContextRecord* ctx, GLenum target, int level) {
  TextureObject* texture = nullptr;
  if (ctx->attribs.texture.activeUnit >= ctx->limits.textureImageUnits)
    __glSetError(GL_INVALID_OPERATION);
  else if (!(texture = __glLookUpTexture(ctx, target)))
    __glSetError(GL_INVALID_ENUM);
  else if (level < 0 || level >= ctx->limits.textureLevels)
    __glSetError(GL_INVALID_VALUE);
  else
    return texture;
  return nullptr;
}

// Missing dimensions are stored with borders, too.
int heightOf(const TextureObject* texture, const TextureLevel& level) {
  return texture->dimension == 1 ? level.height - 2 * level.border : level.height;
}
int depthOf(const TextureObject* texture, const TextureLevel& level) {
  return texture->dimension == 3 ? level.depth : level.depth - 2 * level.border;
}

GLint internalFormatOf(const TextureObject* texture, const TextureLevel& level) {
  if (!level.format) return static_cast<GLint>(level.internalFormat);
  const GLenum wanted = texture->forceCompressed ? level.sourceInternalFormat : level.internalFormat;
  const bool generic = wanted >= GL_COMPRESSED_ALPHA && wanted <= GL_COMPRESSED_RGBA;
  if (!generic) return static_cast<GLint>(wanted);
  return static_cast<GLint>(level.compressed ? level.format->storageFormat : level.baseFormat);
}

Answer levelParameter(const TextureObject* texture, const TextureLevel& level, GLenum pname) {
  const TexelFormat none{};
  const TexelFormat& format = level.format ? *level.format : none;
  switch (pname) {
    case GL_TEXTURE_WIDTH:
      return Answer::integer(level.width);
    case GL_TEXTURE_HEIGHT:
      return Answer::integer(heightOf(texture, level));
    case GL_TEXTURE_DEPTH:
      return Answer::integer(depthOf(texture, level));
    case GL_TEXTURE_INTERNAL_FORMAT:
      return Answer::integer(internalFormatOf(texture, level));
    case GL_TEXTURE_BORDER:
      return Answer::integer(level.border);
    case GL_TEXTURE_RED_SIZE:
      return Answer::integer(format.redBits);
    case GL_TEXTURE_GREEN_SIZE:
      return Answer::integer(format.greenBits);
    case GL_TEXTURE_BLUE_SIZE:
      return Answer::integer(format.blueBits);
    case GL_TEXTURE_ALPHA_SIZE:
      return Answer::integer(level.baseFormat == GL_RGB ? 0 : format.alphaBits);  // the fourth channel may be padding
    case GL_TEXTURE_LUMINANCE_SIZE:
      return Answer::integer(format.luminanceBits);
    case GL_TEXTURE_INTENSITY_SIZE:
      return Answer::integer(format.intensityBits);
    case GL_TEXTURE_DEPTH_SIZE:
      return Answer::integer(format.depthBits);
    case GL_TEXTURE_COMPRESSED_IMAGE_SIZE:
      return Answer::integer(static_cast<GLint>(level.imageSize));
    case GL_TEXTURE_COMPRESSED:
      return Answer::boolean(level.compressed && !texture->forceCompressed);
    default:
      return Answer::none();
  }
}

void getLevelParameter(GLenum target, int level, GLenum pname, int resultType, void* params) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const SharedObjects shared(ctx);
  const TextureObject* texture = findTexture(ctx, target, level);
  if (!texture) return;
  const Answer answer = levelParameter(texture, texture->faces[faceOf(target)][level], pname);
  if (answer.count)
    writeAnswer(ctx, answer, resultType, params);
  else
    __glSetError(GL_INVALID_ENUM);
}

GLenum checkRequest(GLenum target, int level, GLenum format, GLenum type) {
  // Cube maps are read face by face.
  if (target == GL_TEXTURE_CUBE_MAP || textureTargets[targetIndexOf(target)].proxy) return GL_INVALID_ENUM;
  const bool known = isColorFormatOfGL(format) || format == GL_DUDV_ZOX || format == GL_DEPTH_COMPONENT;
  if (!known) return GL_INVALID_ENUM;
  if (const GLenum error = checkPixelType(format, type)) return error;
  return isRectangleTarget(target) && level ? GL_INVALID_VALUE : 0;
}

// Decodes a compressed level to RGBA floats. Null: GL error raised.
float* decompressed(ContextRecord* ctx, const TextureLevel& level) {
  auto* texels = static_cast<float*>(
      ctx->imports.malloc(std::size_t(level.width) * std::size_t(level.height) * 4 * sizeof(float)));
  if (!texels) {
    __glSetError(GL_OUT_OF_MEMORY);
    return nullptr;
  }
  __glGenericUncompressDXTCtoRGBA(level.format->id, level.width, level.height, level.image, texels);
  if (level.baseFormat == GL_RGB)  // blocks can have transparent texels even so
    for (int i = 0; i < level.width * level.height; ++i) texels[4 * i + 3] = 1;
  return texels;
}

// Must the stored alpha be ignored? A texture without alpha is opaque, whatever its fourth channel contains.
bool ignoresStoredAlpha(const TextureLevel& level, GLenum wanted) {
  return level.baseFormat == GL_RGB && wanted != GL_RGB && wanted != GL_BGR && wanted != GL_RED && wanted != GL_GREEN &&
         wanted != GL_BLUE && wanted != GL_LUMINANCE;
}

// Replaces the source by a copy without alpha. Null: GL error raised.
float* copyWithoutAlpha(ContextRecord* ctx, PixelSpanInfo& info) {
  const std::size_t rows = std::size_t(info.height) * std::size_t(info.depth);
  auto* colors = static_cast<float*>(ctx->imports.malloc(std::size_t(info.width) * rows * 3 * sizeof(float)));
  if (!colors) return __glSetError(GL_OUT_OF_MEMORY), nullptr;
  PixelSpanInfo copy = info;
  copy.dst = {.format = GL_RGB,
              .type = GL_FLOAT,
              .image = reinterpret_cast<std::uint8_t*>(colors),
              .lineLength = info.width,
              .imageHeight = info.height,
              .alignment = 1};
  copyTexels(ctx, &copy, false);
  info.src = {.format = GL_RGB,
              .type = GL_FLOAT,
              .image = reinterpret_cast<const std::uint8_t*>(colors),
              .lineLength = info.width,
              .imageHeight = info.height,
              .alignment = 1};
  return colors;
}

}  // namespace

extern "C" {

void __glim_GetTexLevelParameterfv(GLenum target, GLint level, GLenum pname, GLfloat* params) {
  getLevelParameter(target, level, pname, RESULT_FLOAT, params);
}
void __glim_GetTexLevelParameteriv(GLenum target, GLint level, GLenum pname, GLint* params) {
  getLevelParameter(target, level, pname, RESULT_INTEGER, params);
}

void __glim_GetTexImage(GLenum target, GLint index, GLenum format, GLenum type, void* pixels) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  validateIfNeeded(ctx);
  preparePixelTransfer(ctx);
  const SharedObjects shared(ctx);
  TextureObject* texture = findTexture(ctx, target, index);
  if (!texture) return;
  if (const GLenum error = checkRequest(target, index, format, type)) return __glSetError(error);
  readBackTexture(ctx, texture);
  generatePendingLevels(ctx, texture, index);  // no draw may have needed them yet
  const CurrentFace current(texture, faceOf(target));
  const TextureLevel& level = texture->levels[index];
  if (!level.image) return;
  if ((format == GL_DEPTH_COMPONENT) != (level.baseFormat == GL_DEPTH_COMPONENT))
    return __glSetError(GL_INVALID_OPERATION);

  PixelSpanInfo info{};
  __glInitTexDestPack(ctx, &info, level.width, heightOf(texture, level), depthOf(texture, level), format, type, pixels);
  __glInitTexImageGet(ctx, &info, texture, index);
  float* texels = nullptr;
  if (level.savedImage) {
    info.src.format = level.savedFormat->storageFormat;
    info.src.type = level.savedFormat->storageType;
    info.src.image = static_cast<const std::uint8_t*>(level.savedImage);
  } else if (level.compressed) {
    if (!(texels = decompressed(ctx, level))) return;
    info.src.format = GL_RGBA;
    info.src.type = GL_FLOAT;
    info.src.image = reinterpret_cast<const std::uint8_t*>(texels);
  }
  float* const colors = ignoresStoredAlpha(level, format) ? copyWithoutAlpha(ctx, info) : nullptr;
  if (colors || !ignoresStoredAlpha(level, format)) {
    __glInitPacker(ctx, &info);
    __glInitUnpacker(ctx, &info);
    __glGenericPickGetTexture(ctx, texture, &info, 0);  // no second pixel transfer
  }
  ctx->imports.free(colors);
  ctx->imports.free(texels);
}

}  // extern "C"
