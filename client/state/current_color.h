// glColor only stores the colour. State that depends on it is updated here.
#pragma once

#include "client/context/context.h"

// Applies the current colour to the material and the next vertex. Until then, it may only be in the command buffer.
inline void followCurrentColor(ContextRecord* ctx) {
  ctx->chip.updateDeferredState(ctx);
  ctx->procs.applyColor(ctx);
}

// Called before the material is read: applies the current colour to it.
inline void applyColorToMaterial(ContextRecord* ctx) {
  if (!ctx->attribs.enables.flags[ENABLE_COLOR_MATERIAL]) return;
  followCurrentColor(ctx);
  ++ctx->glsl.stateRevision;
}
