// Colormap layer for screens with overlay planes. These use two colormaps at once: one for the planes, one for the
// windows below. The layer stores the colours of every colormap with the monitor's gamma applied.
#pragma once

#include "xf86colormap.h"

extern "C" {
int CMapChangeGamma(int index, XGamma gamma);  // 0, 2: out of range, 17: the screen has no such layer
}
