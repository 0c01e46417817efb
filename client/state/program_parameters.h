// Programs read lights, materials and fog as parameters of their own, so changes there reach them too.
#pragma once

#include "client/core/context.h"

inline void refreshProgramParameters(ContextRecord* ctx) {
  if (!ctx->attribs.enables.flags[ENABLE_FRAGMENT_PROGRAM]) return;
  queueGroup(ctx, DIRTY_FRAGMENT_PROGRAM);
  ctx->dirty.dirtyFragmentProgramParts |= FRAGMENT_PROGRAM_PARAMETERS;
  markChanged(ctx);
}
