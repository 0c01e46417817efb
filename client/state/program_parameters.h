// Programs read matrices, lights, materials, planes, points and fog as parameters and uniforms of their own.
#pragma once

#include "client/context/context.h"
#include "client/state/stages.h"

// The groups that hold such state. A setter marks its group, and validation has the programs in use read it again.
constexpr std::uint32_t readByProgramsA = DIRTY_POINT | DIRTY_LIGHTING | DIRTY_TRANSFORM | DIRTY_FOG | DIRTY_VIEWPORT |
                                          DIRTY_TEXGEN | DIRTY_MATERIAL | DIRTY_CLIP_PLANES;
constexpr std::uint32_t readByProgramsB = DIRTY_TEXTURE_ENV;

// For code that runs inside validation.
inline void refreshProgramParameters(ContextRecord* ctx) {
  ++ctx->glsl.stateRevision;
  if (!fragmentStageProgrammed(ctx) || fragmentStage(ctx) == FragmentStage::glsl) return;
  queueGroup(ctx, DIRTY_FRAGMENT_PROGRAM);
  ctx->dirty.dirtyFragmentProgramParts |= FRAGMENT_PROGRAM_PARAMETERS;
  ctx->dirty.stateChanged = 1;
}

// For setters that mark no group of such state, as between glBegin and glEnd.
inline void changeProgramState(ContextRecord* ctx) {
  refreshProgramParameters(ctx);
  if (anyStageProgrammed(ctx)) ctx->dirty.validateNeeded = 1;
}
