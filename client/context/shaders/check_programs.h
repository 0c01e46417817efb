// Self-check before draws: are the application's compiled programs still what the current state would give?
#pragma once

#include "client/core/forward.h"
#include "client/core/self_check.h"

void checkFragmentProgramInUse(ContextRecord* ctx);  // ARB programs
void checkLinkedProgramInUse(ContextRecord* ctx);    // GLSL

inline void checkProgramsInUse(ContextRecord* ctx) {
  if (!selfChecks) return;
  checkFragmentProgramInUse(ctx);
  checkLinkedProgramInUse(ctx);
}
