// What both ways to the raster position share.
#pragma once

#include "client/core/forward.h"

// Brings the state up to date. False, with GL's error: the programs in use cannot be drawn with.
bool readyForRasterPosition(ContextRecord* ctx);
// What stays of the fog's distance, whatever its source is later.
float rasterDistance(const ContextRecord* ctx, float eyeZ);
