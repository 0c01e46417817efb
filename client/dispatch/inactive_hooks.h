// Functions of other platforms that the driver still calls. Here each has a fixed result.
#pragma once

#include "client/core/forward.h"

extern "C" {
// A second shader compiler, which never returns a program. Its handle stays unchanged.
void __glscCreate(void** handle, int quisk);
void __glscDestroy(void* handle);
int __glscTavikCompilePS(ContextRecord* ctx, struct FSScanState* scan, struct FSTranslateState* work,
                         const struct FSTranslateRequest* request, void** handle);
int __glscTavikCompileVS(ContextRecord* ctx, struct ILVertexProgram* program, void** handle);

// Callbacks of the surface script parser.
void PushConstant(int value);
void PushFloat(double value);
void PushIdentifier(const char* name);
void PushNewSurface();
void PushString(const char* text);
void SSCommand(int code);
void SSBeginIf();
void SSBeginElse();
void SSEndIf();
void ss_error(const char* message);
int ss_yywrap();  // 1: no further input

void __glZOXSpecialSwap();
}
