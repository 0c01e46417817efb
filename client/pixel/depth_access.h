// Before the processor touches depth or stencil values.
#pragma once

#include "client/core/forward.h"

struct PixelRectangle {
  int x, y, width, height;
};

// Does the chip keep the drawable's depth or stencil values in a form of its own?
bool hasCompressedDepth(const ContextRecord* ctx);
// Writes the values of the rectangle, in GL's window coordinates, as the processor reads them.
void makeDepthReadable(ContextRecord* ctx, const PixelRectangle& rectangle);
