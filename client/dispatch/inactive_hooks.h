// Functions of other platforms that the driver still calls. Here each has a fixed result.
#pragma once

#include "client/core/forward.h"

extern "C" {
// A second shader compiler, which never returns a program. Its handle stays unchanged.
void __glscCreate(void** handle, int quisk);
int __glscTavikCompilePS(ContextRecord* ctx, struct FSScanState* scan, struct FSTranslateState* work,
                         const struct FSTranslateRequest* request, void** handle);
}
