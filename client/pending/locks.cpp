// Stand in for the hardware lock: without a screen there is nobody to keep out.
#include "client/entry/locks.h"

extern "C" {
__attribute__((weak)) void tnxX11GLDRMLock(ContextRecord*) {}
__attribute__((weak)) void tnxX11GLDRMUnlock(ContextRecord*) {}
}
