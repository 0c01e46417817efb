#include "client/dispatch/inactive_hooks.h"

extern "C" {

void __glscCreate(void**, int) {}
void __glscDestroy(void*) {}
int __glscTavikCompilePS(ContextRecord*, FSScanState*, FSTranslateState*, const FSTranslateRequest*, void**) {
  return 0;
}
int __glscTavikCompileVS(ContextRecord*, ILVertexProgram*, void**) { return 0; }

void PushConstant(int) {}
void PushFloat(double) {}
void PushIdentifier(const char*) {}
void PushNewSurface() {}
void PushString(const char*) {}
void SSCommand(int) {}
void SSBeginIf() {}
void SSBeginElse() {}
void SSEndIf() {}
void ss_error(const char*) {}
int ss_yywrap() { return 1; }

void __glZOXSpecialSwap() {}

}  // extern "C"
