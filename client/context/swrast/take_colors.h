// The chip may have left marks in place of cleared pixels, and so may another context that draws into the same window.
#pragma once

#include "client/context/context.h"
#include "client/context/entry/drawable.h"

// Marked pixels become real ones. A window that has changed its size gets its new buffers first, for they begin with
// marks.
inline void writeMarkedColors(ContextRecord* ctx) {
  GLDrawable* const drawable = ctx->entry.draw;
  if (!drawable || !drawable->multisampled() || !ctx->chip.uncompressColor) return;
  drawable->lock(drawable, ctx);
  drawable->unlock(drawable);
  ctx->chip.uncompressColor(ctx);
}

// Before the processor writes colours.
inline void takeColors(ContextRecord* ctx) {
  writeMarkedColors(ctx);
  ctx->procs.syncGPU(ctx);
}
