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

// Never called: display lists execute compressed images through the normal GL functions.
void __gllei_CompressedTexImage1DARB(ContextRecord* ctx, GLenum target, GLint level, GLenum internalFormat,
                                     GLsizei width, GLint border, GLsizei size, const void* data);
void __gllei_CompressedTexImage2DARB(ContextRecord* ctx, GLenum target, GLint level, GLenum internalFormat,
                                     GLsizei width, GLsizei height, GLint border, GLsizei size, const void* data);
void __gllei_CompressedTexImage3DARB(ContextRecord* ctx, GLenum target, GLint level, GLenum internalFormat,
                                     GLsizei width, GLsizei height, GLsizei depth, GLint border, GLsizei size,
                                     const void* data);
void __gllei_CompressedTexSubImage1DARB(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLsizei width,
                                        GLenum format, GLsizei size, const void* data);
void __gllei_CompressedTexSubImage2DARB(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLint yoffset,
                                        GLsizei width, GLsizei height, GLenum format, GLsizei size, const void* data);
void __gllei_CompressedTexSubImage3DARB(ContextRecord* ctx, GLenum target, GLint level, GLint xoffset, GLint yoffset,
                                        GLint zoffset, GLsizei width, GLsizei height, GLsizei depth, GLenum format,
                                        GLsizei size, const void* data);
}
