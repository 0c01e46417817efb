// Validation while the chip transforms, and the choice of the entry points that go with the state.
#pragma once

#include "client/core/forward.h"

// Does it keep the chip from choosing among all levels? Then the software samples it.
bool limitsLevels(const TextureObject* texture);
// Are there textures that the chip cannot sample, or its own emulations have no place?
bool texturesRefused(ContextRecord* ctx);
// Is there a fragment program that the chip cannot run, or not on what it draws now?
bool fragmentStageRefused(ContextRecord* ctx);
// What a vertex consists of in the present state, from which fixed-function programs are made.
void deriveVertexInputs(ContextRecord* ctx);
// Do lines or filled polygons have holes?
bool stippled(const ContextRecord* ctx);

extern "C" {
void __TavikTCLValidate(ContextRecord* ctx);
void __TavikTCLVSValidate(ContextRecord* ctx);
int __TavikTCLPunt(ContextRecord* ctx);  // 1: the processor transforms
void __TavikTCLPickProcTable(ContextRecord* ctx);
void __TavikTCLPickProcTableForVcache(ContextRecord* ctx);  // while vertices wait for glEnd
void __TavikTCLResetProcTable(ContextRecord* ctx);
void __TavikTCLPickProcs(ContextRecord* ctx);
void __TavikTCLILPickProcs(ContextRecord* ctx);
void __TavikTCLILVSPickProcs(ContextRecord* ctx);  // the attributes' entries alone, when a vertex program takes over
void __TavikTCLUpdateVertexFormat(ContextRecord* ctx);
void __TavikTCLUpdateCurrentState(ContextRecord* ctx);
}
