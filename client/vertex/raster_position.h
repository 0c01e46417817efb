// What both ways to the raster position share.
#pragma once

#include "client/core/forward.h"

// Brings the state up to date. False, with GL's error: the programs in use cannot be drawn with.
bool readyForRasterPosition(ContextRecord* ctx);

// How much fog leaves, from 1 down to 0, of the colours of images and bitmaps: by the fog of now, not of the time when
// the position was set.
float fogFactorOfRasterPosition(ContextRecord* ctx);
