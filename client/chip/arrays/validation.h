// Validation while the chip transforms, and the choice of the entry points that go with the state.
#pragma once

#include "client/core/forward.h"

// Does it keep the chip from choosing among all levels? Then the software samples it.
bool limitsLevels(const TextureObject* texture);
// Are there textures that the chip cannot sample, or its own emulations have no place?
bool texturesRefused(ContextRecord* ctx);
// Do lines or filled polygons have holes?
bool stippled(const ContextRecord* ctx);

extern "C" {
void __TavikTCLValidate(ContextRecord* ctx);
int __TavikTCLPunt(ContextRecord* ctx);  // 1: the processor transforms
void __TavikTCLPickProcTable(ContextRecord* ctx);
void __TavikTCLResetProcTable(ContextRecord* ctx);
void __TavikTCLPickProcs(ContextRecord* ctx);
void __TavikTCLILPickProcs(ContextRecord* ctx);
void __TavikTCLUpdateVertexFormat(ContextRecord* ctx);
void __TavikTCLUpdateCurrentState(ContextRecord* ctx);
}
