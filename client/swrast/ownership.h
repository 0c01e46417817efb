// Pixels of a buffer that other windows share belong to the drawable only where it shows.
#pragma once

#include "client/context/entry/pixel_window.h"
#include "client/context/swrast/span_record.h"

// Does a row of pixels lie in one piece, and does the window own all of it? And do those below it?
inline bool isPlainRow(ContextRecord* ctx, const DrawBuf* surface, int x, int y, int count, int rows = 1) {
  if (!surface || surface->mapped || surface->multisampled || (surface->tileFlags && !surface->screenBuffer))
    return false;
  const PixelWindow window = windowOf(ctx, surface);
  return !window.shared || window.ownsRow(x, y, count, rows);
}

// Where the span's pixels begin in the buffer; null: they are no plain row. `address` gives the place of any pixel.
inline std::uint8_t* plainRow(ContextRecord* ctx, DrawBuf* surface, const PlainPixels& known, auto address) {
  const SpanRecord& span = ctx->soft.span;
  if (known.corner && span.x >= known.x && span.x + span.length <= known.end)
    return known.at(span.x, span.y, surface->bytesPerPixel);
  if (!isPlainRow(ctx, surface, span.x, span.y, span.length)) return nullptr;
  return static_cast<std::uint8_t*>(address(span.x, span.y));
}
