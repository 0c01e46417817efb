// For the picker of vertex streams.
#pragma once

#include "client/core/forward.h"

void noteTimmoInputs(ContextRecord* ctx);  // the list of streams has changed
