// Images of bytes that are stored in a colour buffer directly.
#pragma once

#include "client/context/pixel/pixel_span.h"

#define DIRECT_DRAW_PROCS(PROC)         \
  PROC(__glDrawPixelsRGBA8888AlphaTest) \
  PROC(__glDrawPixelsRGB8888)           \
  PROC(__glDrawPixelsRGBA8888)          \
  PROC(__glDrawPixelsIndex8)            \
  PROC(__glDrawPixelsRGBA16)            \
  PROC(__glDrawPixelsRGB16Dither)       \
  PROC(__glDrawPixelsRGBA16AlphaTest)   \
  PROC(__glDrawPixelsRGB16)

// Are the pixels stored in linear memory unchanged? Then the CPU is faster than the chip.
bool fillsMemoryDirectly(const ContextRecord* ctx, GLenum format, GLenum type);

extern "C" {
#define PROC(name) void name(ContextRecord* ctx, PixelSpanInfo* info);
DIRECT_DRAW_PROCS(PROC)
#undef PROC
}
