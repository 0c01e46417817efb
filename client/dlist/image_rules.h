// Which formats, types and sizes of images a list takes. What depends on later state is looked at when the list runs.
#pragma once

#include "client/core/forward.h"

enum class ImageCommand { TexImage, TexImage3D, TexSubImage, TexSubImage3D, DrawPixels };

struct ImageShape {
  GLint level, width, height, depth, border;
};

// GL_NO_ERROR, or what the command would raise. `internalFormat` only with whole images.
GLenum imageError(const ContextRecord* ctx, ImageCommand command, const ImageShape& shape, GLenum format, GLenum type,
                  GLenum internalFormat);
