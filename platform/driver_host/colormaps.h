#pragma once

#include "xf86colormap.h"

void startColormaps(XServerScreen& screen);  // sets the procedures that a driver may wrap
