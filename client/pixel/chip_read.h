// Reading pixels with the chip's help. Everything answers 1 when the pixels are in the application's memory, and 0 when
// the caller has to find another way.
#pragma once

#include "client/core/forward.h"

extern "C" {
int __TavikReadPixelsUseLock(ContextRecord* ctx, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format,
                             GLenum type, void* pixels);
int __TavikFastReadPixels(ContextRecord* ctx, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format,
                          GLenum type, void* pixels);
int __glZOXReadPixelsIndirect(ContextRecord* ctx, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format,
                              GLenum type, void* pixels);

int __TavikReadPixelsScratchBlit(ContextRecord* ctx, int x, int y, int width, int height, GLenum format, void* pixels);
int __TavikReadPixelsUseLockColor(ContextRecord* ctx, int x, int y, int width, int height, GLenum format, void* pixels);
std::uint32_t* __TavikReadPixelsStateBlock(const ContextRecord* ctx, std::uint32_t* out);
int __TavikReadPixelsUseLockIndex(ContextRecord* ctx, int x, int y, int width, int height, void* pixels);
}
