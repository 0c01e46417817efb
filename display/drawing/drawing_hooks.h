// The hooks through which the server draws. Each operation has a set-up, called once with colours and raster operation,
// and one call for each rectangle or line.
#pragma once

#include "xf86xaa.h"

void installRingHooks(XAccel* layer, bool overlay);  // overlay: into the 8-bit planes above the picture
void installDirectHooks(XAccel* layer);
