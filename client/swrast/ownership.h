// Pixels of a buffer that other windows share belong to the drawable only where it shows.
#pragma once

#include "client/core/context.h"
#include "client/entry/drawable.h"

inline bool isForeignPixel(ContextRecord* ctx, int x, int y) {
  return ctx->procs.raster[RASTER_SHARED_BUFFERS] && !__glTestOwnership(ctx, x, y);
}
