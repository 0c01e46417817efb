// Validation while the chip transforms, and the choice of the entry points that go with the state.
#pragma once

#include "client/core/forward.h"

extern "C" {
void __TavikTCLValidate(ContextRecord* ctx);
void __TavikTCLVSValidate(ContextRecord* ctx);
void __TavikTCLValidateFastPathDoom3(ContextRecord* ctx);  // these two for the entries of fast_path.h
void __TavikTCLVSValidateFastPathDoom3(ContextRecord* ctx);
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
