// Fragment programs read matrices, lights, materials and fog as parameters of their own, so changes there reach them
// too.
#pragma once

#include "client/context/context.h"
#include "client/state/stages.h"

inline void refreshProgramParameters(ContextRecord* ctx) {
  if (fragmentStage(ctx) == FragmentStage::glsl) {
    queueGroup(ctx, DIRTY_MATERIAL);  // a changed group has its built-in uniforms read again
    return markChanged(ctx);
  }
  if (fragmentStage(ctx) != FragmentStage::arb) return;
  queueGroup(ctx, DIRTY_FRAGMENT_PROGRAM);
  ctx->dirty.dirtyFragmentProgramParts |= FRAGMENT_PROGRAM_PARAMETERS;
  markChanged(ctx);
}
