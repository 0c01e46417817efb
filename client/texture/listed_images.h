// Texture images from display lists. Their pixels are tightly packed, whatever the pixel-store modes are.
#pragma once

#include "client/core/forward.h"

extern "C" {
void __gllei_TexImage1D(ContextRecord* ctx, GLenum target, GLint level, GLint internalFormat, GLsizei width,
                        GLint border, GLenum format, GLenum type, const void* pixels);
void __gllei_TexImage2D(ContextRecord* ctx, GLenum target, GLint level, GLint internalFormat, GLsizei width,
                        GLsizei height, GLint border, GLenum format, GLenum type, const void* pixels);
void __gllei_TexImage3DEXT(ContextRecord* ctx, GLenum target, GLint level, GLint internalFormat, GLsizei width,
                           GLsizei height, GLsizei depth, GLint border, GLenum format, GLenum type, const void* pixels);
void __gllei_TexSubImage1D(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLsizei width, GLenum format,
                           GLenum type, const void* pixels);
void __gllei_TexSubImage2D(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLint yoffset, GLsizei width,
                           GLsizei height, GLenum format, GLenum type, const void* pixels);
void __gllei_TexSubImage3D(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLint yoffset, GLint zoffset,
                           GLsizei width, GLsizei height, GLsizei depth, GLenum format, GLenum type,
                           const void* pixels);
}
