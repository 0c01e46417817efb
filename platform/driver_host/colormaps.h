#pragma once

#include "xf86colormap.h"

void startColormaps(XServerScreen& screen);  // the procedures that a driver's layer may wrap
