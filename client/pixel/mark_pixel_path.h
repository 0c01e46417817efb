// Call it after a change of the state on which pixel transfer depends.
#pragma once

#include "client/context/context.h"

inline void markPixelPath(ContextRecord* ctx) { markDirty(ctx, DIRTY_PIXEL, DIRTY_PIXEL_PATH); }
