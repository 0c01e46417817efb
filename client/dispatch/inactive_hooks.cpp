#include "client/dispatch/inactive_hooks.h"

extern "C" {

void __glscCreate(void**, int) {}
int __glscTavikCompilePS(ContextRecord*, FSScanState*, FSTranslateState*, const FSTranslateRequest*, void**) {
  return 0;
}

}  // extern "C"
