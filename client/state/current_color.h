// glColor only stores. What follows from the colour is brought up to date here.
#pragma once

#include "client/context/context.h"

// Brings the current colour to the material and the next vertex. Until now it may stand in the chip's packets alone.
inline void followCurrentColor(ContextRecord* ctx) {
  ctx->chip.updateDeferredState(ctx);
  ctx->procs.applyColor(ctx);
}

// For code that reads the material.
inline void settleMaterial(ContextRecord* ctx) {
  if (!ctx->attribs.enables.flags[ENABLE_COLOR_MATERIAL]) return;
  followCurrentColor(ctx);
  ++ctx->glsl.stateRevision;
}
