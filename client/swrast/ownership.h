// Pixels of a buffer that other windows share belong to the drawable only where it shows.
#pragma once

#include "client/context/entry/pixel_window.h"

// Does a row of pixels lie in one piece, and does the window own all of it?
inline bool isPlainRow(ContextRecord* ctx, const DrawBuf* surface, int x, int y, int count) {
  if (!surface || surface->mapped || surface->multisampled || (surface->tileFlags && !surface->screenBuffer))
    return false;
  const PixelWindow window = windowOf(ctx, surface);
  return !window.shared || window.ownsRow(x, y, count);
}
