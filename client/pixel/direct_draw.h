// Images of bytes that go into a colour buffer as they are.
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

// Do the pixels go into rows of memory as they are? Then the processor is faster than the chip.
bool fillsMemoryDirectly(const ContextRecord* ctx, GLenum format, GLenum type);

extern "C" {
#define PROC(name) void name(ContextRecord* ctx, PixelSpanInfo* info);
DIRECT_DRAW_PROCS(PROC)
#undef PROC
}
