#include "client/dlist/image_rules.h"

#include "client/context/context.h"
#include "client/context/texture/texel_format.h"
#include "client/context/texture/texture_levels.h"
#include "client/texture/image_checks.h"

namespace {

bool isWhole(ImageCommand command) { return command == ImageCommand::TexImage || command == ImageCommand::TexImage3D; }

GLenum formatError(const ContextRecord* ctx, ImageCommand command, GLenum format, GLenum internalFormat) {
  if (isWhole(command)) return checkImageFormat(format, static_cast<GLint>(internalFormat));
  const bool drawn = command == ImageCommand::DrawPixels, bump = format == GL_DUDV_ZOX || format == GL_DU8DV8_ZOX;
  const bool known = (isImageFormat(format) && !(drawn && bump)) || format == GL_DEPTH_COMPONENT ||
                     (drawn ? format == GL_STENCIL_INDEX : isBlockFormat(ctx, format));
  return known ? GL_NO_ERROR : GL_INVALID_ENUM;
}

GLenum typeError(ImageCommand command, GLenum format, GLenum type) {
  // There are no 3D bitmaps.
  const bool volume = command == ImageCommand::TexImage3D || command == ImageCommand::TexSubImage3D;
  if (type == GL_BITMAP && volume) return GL_INVALID_ENUM;
  return type == GL_BITMAP && format == GL_STENCIL_INDEX ? GL_NO_ERROR : checkPixelType(format, type);
}

}  // namespace

// Checks in the same order as the commands themselves, so that both report the same one of several errors.
GLenum imageError(const ContextRecord* ctx, ImageCommand command, const ImageShape& shape, GLenum format, GLenum type,
                  GLenum internalFormat) {
  const GLenum badSize = shape.width < 0 || shape.height < 0 || shape.depth < 0 ? GL_INVALID_VALUE : GL_NO_ERROR;
  const GLenum badFormat = formatError(ctx, command, format, internalFormat),
               badType = typeError(command, format, type);
  if (command == ImageCommand::DrawPixels) return badSize ? badSize : badFormat ? badFormat : badType;
  if (badType || badFormat) return badType ? badType : badFormat;
  if (shape.level < 0 || shape.level >= ctx->limits.textureLevels) return GL_INVALID_VALUE;
  if (!isWhole(command)) return badSize;
  if (!isDepthFormat(internalFormat) && !isInternalFormat(ctx, static_cast<GLint>(internalFormat)))
    return GL_INVALID_ENUM;
  return static_cast<GLuint>(shape.border) > 1 ? GLenum{GL_INVALID_VALUE} : badSize;
}
