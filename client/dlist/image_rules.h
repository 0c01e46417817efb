// Checks the format, type and size of images when a list is compiled. What depends on later state is checked when it
// runs.
#pragma once

#include "client/core/forward.h"

enum class ImageCommand { TexImage, TexImage3D, TexSubImage, TexSubImage3D, DrawPixels };

struct ImageShape {
  GLint level, width, height, depth, border;
};

// The error that the command would raise, or GL_NO_ERROR. `internalFormat`: only for TexImage and TexImage3D.
GLenum imageError(const ContextRecord* ctx, ImageCommand command, const ImageShape& shape, GLenum format, GLenum type,
                  GLenum internalFormat);
