// Colours are set in a hurry, and not everybody hears of them at once.
#pragma once

#include "client/context/context.h"

// The material and the next vertex take the current colour, which the chip alone may have until now.
inline void followCurrentColor(ContextRecord* ctx) {
  ctx->chip.updateDeferredState(ctx);
  ctx->procs.applyColor(ctx);
}

// For whoever reads the material.
inline void settleMaterial(ContextRecord* ctx) {
  if (ctx->attribs.enables.flags[ENABLE_COLOR_MATERIAL]) followCurrentColor(ctx);
}
