// Self-check, before a draw: has the context the application's programs as it would make them now?
#pragma once

#include "client/core/forward.h"
#include "client/core/self_check.h"

void checkFragmentProgramInUse(ContextRecord* ctx);  // of ARB programs
void checkLinkedProgramInUse(ContextRecord* ctx);    // of the shading language

inline void checkProgramsInUse(ContextRecord* ctx) {
  if (!selfChecks) return;
  checkFragmentProgramInUse(ctx);
  checkLinkedProgramInUse(ctx);
}
