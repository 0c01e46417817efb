// The checked build compares derived copies of state with the state itself, and ends the process if they differ: then a
// routine has changed the state without updating its copy.
#pragma once

#include "client/core/forward.h"

void checkKeptCopies(const ContextRecord* ctx);
