// Pixels of a buffer that other windows share belong to the drawable only where it shows.
#pragma once

#include <algorithm>

#include "client/core/context.h"
#include "client/entry/drawable.h"

inline bool isForeignPixel(ContextRecord* ctx, int x, int y) {
  return ctx->procs.raster[RASTER_SHARED_BUFFERS] && !__glTestOwnership(ctx, x, y);
}

// Does a row of pixels lie in one piece, and does the window own all of it?
inline bool isPlainRow(ContextRecord* ctx, const DrawBuf* surface, int x, int y, int count) {
  if (!surface || surface->mapped || surface->multisampled || (surface->tileFlags && !surface->screenBuffer))
    return false;
  if (!ctx->procs.raster[RASTER_SHARED_BUFFERS]) return true;
  const DrawablePrivate* window = ctx->entry.draw->self;
  x += window->x - int(ctx->entry.originX), y += window->y - int(ctx->entry.originY);
  return std::any_of(window->clips, window->clips + window->clipCount, [=](const ClipRect& clip) {
    return x >= clip.x1 && x + count <= clip.x2 && y >= clip.y1 && y < clip.y2;
  });
}
