#include "client/dispatch/inactive_hooks.h"

#include "client/entry/device.h"

extern "C" {

// Contexts are created one at a time in a process, so nobody else writes these words meanwhile.
int __glZOXInitializePTE(ContextRecord*) {
  if (__glDevice->pageTableWord) return std::int32_t(__glDevice->pageTableWord) > 0;
  __glDevice->pageTableWord = ~0u;
  __glDevice->options &= ~DEVICE_BIT_4;
  __glDevice->options2 |= DEVICE_NO_REFERENCES;
  return 0;
}

std::uint32_t* __glZOXCheckPTE(ContextRecord*, const void*) { return nullptr; }
void __glZOXInsertPTE(ContextRecord*, std::uint32_t*, int) {}
void __glZOXCleanupPTE(ContextRecord*) {}
void __glZOXDeletePTEList(ContextRecord*) {}
void __glZOXCheckPTEList(ContextRecord*, int* entries, int* used) { *entries = *used = 0; }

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
