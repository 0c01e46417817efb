// Programs read matrices, lights, materials, planes, points and fog as parameters and uniforms of their own.
#pragma once

#include "client/context/context.h"
#include "client/state/stages.h"

// For code that runs during validation.
inline void refreshProgramParameters(ContextRecord* ctx) {
  ++ctx->glsl.stateRevision;
  if (!fragmentStageProgrammed(ctx) || fragmentStage(ctx) == FragmentStage::glsl) return;
  queueGroup(ctx, DIRTY_FRAGMENT_PROGRAM);
  ctx->dirty.dirtyFragmentProgramParts |= FRAGMENT_PROGRAM_PARAMETERS;
}

// For setters that mark none of these state groups, for instance between glBegin and glEnd.
inline void changeProgramState(ContextRecord* ctx) {
  refreshProgramParameters(ctx);
  if (anyStageProgrammed(ctx)) markDirty(ctx);
}
