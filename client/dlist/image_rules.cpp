#include "client/dlist/image_rules.h"

#include "client/context/context.h"

namespace {

constexpr bool within(GLenum value, GLenum first, GLenum last) { return value >= first && value <= last; }

constexpr GLenum compressedLuminanceAlpha = GL_COMPRESSED_LUMINANCE_ALPHA_NOLT_ZOX;
constexpr bool isDepth(GLenum internalFormat) {
  return internalFormat == GL_DEPTH_COMPONENT || within(internalFormat, GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT32);
}
constexpr bool isS3tcOld(GLenum format) { return within(format, 0x83A0, 0x83A3); }
constexpr bool isS3tc(GLenum format) {
  return within(format, GL_COMPRESSED_RGB_S3TC_DXT1_EXT, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT);
}
constexpr bool isBump(GLenum format) { return format == GL_DUDV_ZOX || format == GL_DU8DV8_ZOX; }

GLenum formatError(ImageCommand command, GLenum format, GLenum internalFormat, bool luminanceAlpha) {
  const bool whole = command == ImageCommand::TexImage || command == ImageCommand::TexImage3D;
  const bool volume = command == ImageCommand::TexImage3D || command == ImageCommand::TexSubImage3D;
  if (format == GL_DEPTH_COMPONENT)
    return volume || (whole && !isDepth(internalFormat)) ? GL_INVALID_OPERATION : GL_NO_ERROR;
  if (format == GL_COLOR_INDEX || within(format, GL_RED, GL_LUMINANCE_ALPHA) || format == GL_ABGR_EXT ||
      within(format, GL_BGR, GL_BGRA))
    return GL_NO_ERROR;
  if (command == ImageCommand::DrawPixels) return format == GL_STENCIL_INDEX ? GL_NO_ERROR : GL_INVALID_ENUM;
  if (isBump(format) || (whole && isS3tcOld(format))) return GL_NO_ERROR;
  if (!whole && (isS3tc(format) || (luminanceAlpha && format == compressedLuminanceAlpha))) return GL_NO_ERROR;
  return GL_INVALID_ENUM;
}

GLenum typeError(ImageCommand command, GLenum format, GLenum type) {
  const bool volume = command == ImageCommand::TexImage3D || command == ImageCommand::TexSubImage3D;
  if (type == GL_BITMAP) {
    const bool indexes =
        format == GL_COLOR_INDEX || (command == ImageCommand::DrawPixels && format == GL_STENCIL_INDEX);
    return indexes && !volume ? GL_NO_ERROR : GL_INVALID_ENUM;
  }
  if (within(type, GL_BYTE, GL_FLOAT)) return GL_NO_ERROR;
  if (type == GL_UNSIGNED_BYTE_3_3_2 || within(type, GL_UNSIGNED_BYTE_2_3_3_REV, GL_UNSIGNED_SHORT_5_6_5_REV))
    return format == GL_RGB || (format == GL_BGR && !volume) ? GL_NO_ERROR : GL_INVALID_OPERATION;
  if (within(type, GL_UNSIGNED_SHORT_4_4_4_4, GL_UNSIGNED_INT_10_10_10_2) ||
      within(type, GL_UNSIGNED_SHORT_4_4_4_4_REV, GL_UNSIGNED_INT_2_10_10_10_REV))
    return format == GL_RGBA || format == GL_BGRA || format == GL_ABGR_EXT ? GL_NO_ERROR : GL_INVALID_OPERATION;
  return GL_INVALID_ENUM;
}

GLenum internalFormatError(ImageCommand command, GLenum format, GLenum internal, bool luminanceAlpha) {
  if (isDepth(internal))
    return command == ImageCommand::TexImage && format == GL_DEPTH_COMPONENT ? GL_NO_ERROR : GL_INVALID_OPERATION;
  const bool known = within(internal, 1, 4) || within(internal, GL_ALPHA, GL_LUMINANCE_ALPHA) ||
                     internal == GL_R3_G3_B2 || within(internal, GL_ALPHA4, GL_INTENSITY16) ||
                     within(internal, 0x804F, GL_RGBA16) || isS3tcOld(internal) || isS3tc(internal) ||
                     within(internal, GL_COMPRESSED_ALPHA, GL_COMPRESSED_RGBA) || isBump(internal) ||
                     within(internal, GL_RGBA32F_ARB, GL_LUMINANCE_ALPHA16F_ARB) ||
                     (luminanceAlpha && internal == compressedLuminanceAlpha);
  return known ? GL_NO_ERROR : GL_INVALID_ENUM;
}

}  // namespace

GLenum imageError(const ContextRecord* ctx, ImageCommand command, const ImageShape& shape, GLenum format, GLenum type,
                  GLenum internalFormat) {
  const bool whole = command == ImageCommand::TexImage || command == ImageCommand::TexImage3D;
  if (shape.width < 0 || shape.height < 0 || shape.depth < 0) return GL_INVALID_VALUE;
  if (command != ImageCommand::DrawPixels && (shape.level < 0 || shape.level >= ctx->limits.textureLevels))
    return GL_INVALID_VALUE;
  if (whole && static_cast<GLuint>(shape.border) > 1) return GL_INVALID_VALUE;
  const bool luminanceAlpha = ctx->options.textureCompression;
  if (const GLenum error = formatError(command, format, internalFormat, luminanceAlpha)) return error;
  if (const GLenum error = typeError(command, format, type)) return error;
  return whole ? internalFormatError(command, format, internalFormat, luminanceAlpha) : GL_NO_ERROR;
}
