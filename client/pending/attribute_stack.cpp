// Stands in for the attribute stacks: nothing is on them, so nothing there has to be made up for.
#include "client/state/attribs.h"

extern "C" __attribute__((weak)) void __glZOXUpdatePushAttribForTextureBit(ContextRecord*, int, int) {}
