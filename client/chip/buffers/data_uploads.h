// Uploads of data in packets, through the 2D engine.
#pragma once

#include "client/core/forward.h"

// Called before an upload: starts a new command buffer if the current one may be executed several times.
void startOwnBuffer(ContextRecord* ctx);
