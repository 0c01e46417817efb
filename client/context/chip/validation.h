// Validation while the chip's vertex engine transforms, and the choice of the entry points that go with the state.
#pragma once

#include "client/core/forward.h"

// For __glZOXValidate alone. Where the chip cannot transform what the state draws, TransformPath::active is false
// afterwards, and all state is marked.
void validateTransformPath(ContextRecord* ctx);

extern "C" {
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
