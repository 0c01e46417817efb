// Before the processor touches buffers that the chip has drawn to.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "client/context/entry/pixel_window.h"

// The pixel at a window coordinate. Far outside it is any one out there, so that sums with sizes stay numbers.
inline int pixelAt(float coordinate) {
  constexpr float farOff = 1 << 24;
  return coordinate > -farOff ? static_cast<int>(std::min(coordinate, farOff)) : static_cast<int>(-farOff);
}

// Does the chip keep the drawable's depth or stencil values in a form of its own?
bool hasCompressedDepth(const ContextRecord* ctx);
// Writes the values of the rectangle, in GL's window coordinates, as the processor reads them.
void makeDepthReadable(ContextRecord* ctx, const PixelRectangle& rectangle);
// The chip has finished, and what is written in these rectangles with pixels of this format is as the processor reads
// it.
void prepareBuffers(ContextRecord* ctx, GLenum format, std::initializer_list<PixelRectangle> rectangles);
// What is drawn from a place of the raster position's kind on. Negative sizes, as a zoom can make them, lie to its left
// and below it.
PixelRectangle drawnFrom(const ContextRecord* ctx, float x, float y, float width, float height);
// What glCopyPixels reads.
PixelRectangle copiedFrom(const ContextRecord* ctx, const PixelSpanInfo* info);
