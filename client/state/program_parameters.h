// Programs read matrices, lights, materials, planes, points and fog as parameters and uniforms of their own.
#pragma once

#include "client/context/context.h"
#include "client/state/stages.h"

// Each setter of such state calls this. The checked build notices where one does not (readBuiltIns).
inline void refreshProgramParameters(ContextRecord* ctx) {
  ++ctx->glsl.stateRevision;
  if (ctx->glsl.currentProgram) ctx->dirty.validateNeeded = 1;
  if (!fragmentStageProgrammed(ctx) || fragmentStage(ctx) == FragmentStage::glsl) return;
  queueGroup(ctx, DIRTY_FRAGMENT_PROGRAM);
  ctx->dirty.dirtyFragmentProgramParts |= FRAGMENT_PROGRAM_PARAMETERS;
  markChanged(ctx);
}
