// Calls that other code must make for frame recording (TIMMO).
#pragma once

#include "client/core/forward.h"

void noteTimmoInputs(ContextRecord* ctx);  // after a change of the vertex streams

// Begins a primitive of the driver itself, which ends with glEnd of the immediate table.
extern "C" void __glZOXBeginNonTIMMO(ContextRecord* ctx, GLenum mode);
