// The chip may have left marks in place of cleared pixels, and so may another context that draws into the same window.
#pragma once

#include "client/context/context.h"
#include "client/context/entry/blit.h"
#include "client/context/entry/drawable.h"
#include "client/context/entry/framebuffer_objects.h"

// Marked pixels become real ones, and the front buffer's samples those that show. A window that has changed its size
// gets its new buffers first, for they begin with marks.
inline void writeMarkedColors(ContextRecord* ctx) {
  GLDrawable* const drawable = ctx->entry.draw;
  if (!drawable || !drawable->multisampled()) return;
  drawable->lock(drawable, ctx);
  if (__glDrawingToFront(ctx)) {
    bringFrontUpToDate(drawable);
    drawable->frontDirty = true;
  }
  drawable->unlock(drawable);
  if (ctx->chip.uncompressColor) ctx->chip.uncompressColor(ctx);
}

// Before the processor writes colours.
inline void takeColors(ContextRecord* ctx) {
  writeMarkedColors(ctx);
  ctx->procs.syncGPU(ctx);
}
