// Acceleration hooks of the X server. Each operation has a setup, called once with colours and raster operation, and
// one call for each rectangle or line.
#pragma once

#include "xf86xaa.h"

void installRingHooks(XAccel* layer, bool overlay);  // overlay: for the 8-bit overlay planes
void installDirectHooks(XAccel* layer);
