// Readback with the chip's help. 1: the pixels are in the application's memory; 0: the caller must use another path.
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
