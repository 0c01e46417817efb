// Images are unpacked when a list is compiled, not when it runs. They are stored without gaps, in the CPU's byte order;
// bitmaps with the leftmost pixel in the top bit and each row in whole bytes. GL_UNPACK_SKIP_IMAGES only applies to the
// routines for 3D images.
#pragma once

#include "client/core/forward.h"

extern "C" {
std::uint64_t __icd_glImageSize(GLsizei width, GLsizei height, GLenum format, GLenum type);
std::uint64_t __icd_glImageSize3D(GLsizei width, GLsizei height, GLsizei depth, GLenum format, GLenum type);
void __icd_glFillImage(ContextRecord* ctx, GLsizei width, GLsizei height, GLenum format, GLenum type,
                       const void* source, void* destination);
void __icd_glFillImage3D(ContextRecord* ctx, GLsizei width, GLsizei height, GLsizei depth, GLenum format, GLenum type,
                         const void* source, void* destination);
}
