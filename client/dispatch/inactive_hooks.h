// Services of other platforms that the driver still calls. Here each has one fixed answer.
#pragma once

#include "client/core/forward.h"

extern "C" {
// Page-table entries would tell whether a client's page was written since it was last read. There are none.
int __glZOXInitializePTE(ContextRecord* ctx);  // 0: none; the first call in the process settles it
std::uint32_t* __glZOXCheckPTE(ContextRecord* ctx, const void* address);
void __glZOXInsertPTE(ContextRecord* ctx, std::uint32_t* entry, int kind);
void __glZOXCleanupPTE(ContextRecord* ctx);
void __glZOXDeletePTEList(ContextRecord* ctx);
void __glZOXCheckPTEList(ContextRecord* ctx, int* entries, int* used);

// A second compiler of shaders: its handle stays as it was, and it writes no program.
void __glscCreate(void** handle, int quisk);
void __glscDestroy(void* handle);
int __glscTavikCompilePS(ContextRecord* ctx, struct FSScanState* scan, struct FSTranslateState* work,
                         const struct FSTranslateRequest* request, void** handle);
int __glscTavikCompileVS(ContextRecord* ctx, struct ILVertexProgram* program, void** handle);

// What the surface-script parser reports.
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
int ss_yywrap();  // 1: there is no further input

void __glZOXSpecialSwap();
}
