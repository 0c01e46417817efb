// After a change of what happens to pixels on their way.
#pragma once

#include "client/context/context.h"

inline void markPixelPath(ContextRecord* ctx) { markDirty(ctx, DIRTY_PIXEL, DIRTY_PIXEL_PATH); }
