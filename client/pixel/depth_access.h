// Prepares buffers that the chip has drawn to for CPU access.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "client/context/entry/pixel_window.h"

// The pixel at a window coordinate. Coordinates far outside are limited, so that sums with sizes cannot overflow.
inline int pixelAt(float coordinate) {
  constexpr float farOff = 1 << 24;
  return coordinate > -farOff ? static_cast<int>(std::min(coordinate, farOff)) : static_cast<int>(-farOff);
}

// Does the chip store the drawable's depth or stencil values in a compressed form?
bool hasCompressedDepth(const ContextRecord* ctx);
// Decompresses the values in a rectangle, in GL's window coordinates, for the CPU.
void makeDepthReadable(ContextRecord* ctx, const PixelRectangle& rectangle);
// Waits for the chip, and makes readable what drawing pixels of this format in these rectangles accesses.
void prepareBuffers(ContextRecord* ctx, GLenum format, std::initializer_list<PixelRectangle> rectangles);
// The rectangle that is drawn, starting at a position like the raster position. With a negative zoom the size is
// negative, and it extends to the left or downwards.
PixelRectangle drawnFrom(const ContextRecord* ctx, float x, float y, float width, float height);
// The rectangle that glCopyPixels reads.
PixelRectangle copiedFrom(const ContextRecord* ctx, const PixelSpanInfo* info);
