// Fragment programs of applications that the driver knows.
#pragma once

#include "client/context/shaders/neutral.h"
#include "client/core/forward.h"

extern "C" {
// Marks the bound fragment program when `program`, which the optimiser has made of it, is one that the driver knows,
// and takes the mark away when it is not. Only for drawables whose options ask for it. 1: known.
int __TavikDetectKnownShaders(ContextRecord* context, const NeutralInstruction* program);
int __TavikCompareKnownShader(const NeutralInstruction* program);
}
