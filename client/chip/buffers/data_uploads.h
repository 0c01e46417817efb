// Data that travel in the packets, through the 2D engine.
#pragma once

#include "client/core/forward.h"

// Before an upload: what the context has written so far goes its own way.
void startOwnBuffer(ContextRecord* ctx);
