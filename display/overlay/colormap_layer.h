// The colormap layer of screens with overlay planes, on which two colormaps are live at once: the overlay's, and that
// of the picture under it. It keeps the colours of every colormap as they look behind the monitor's gamma.
#pragma once

#include "xf86colormap.h"

extern "C" {
int CMapChangeGamma(int index, XGamma gamma);  // 0, 2: out of range, 17: the screen has no such layer
}
