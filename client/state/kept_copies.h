// The checked build compares what is kept beside the state that it follows from with that state, and ends the process
// if the two differ: then a routine that changes the state has left its copy as it was.
#pragma once

#include "client/core/forward.h"

void checkKeptCopies(const ContextRecord* ctx);
