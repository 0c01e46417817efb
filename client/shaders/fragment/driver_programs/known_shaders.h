// Recognises fragment programs of certain applications.
#pragma once

#include "client/context/shaders/neutral.h"
#include "client/core/forward.h"

extern "C" {
// Compares `program`, the optimised code of the bound fragment program, with those that the driver knows, and sets
// FragmentProgramObject::known. Only if the drawable's options enable it. Returns 1: known.
int __TavikDetectKnownShaders(ContextRecord* context, const NeutralInstruction* program);
int __TavikCompareKnownShader(const NeutralInstruction* program);
}
