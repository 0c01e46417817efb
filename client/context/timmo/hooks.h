// What code that knows nothing else of recorded frames owes them.
#pragma once

#include "client/core/forward.h"

void noteTimmoInputs(ContextRecord* ctx);  // the list of vertex streams has changed

// For primitives that the driver makes itself and ends with the immediate table's glEnd.
extern "C" void __glZOXBeginNonTIMMO(ContextRecord* ctx, GLenum mode);
