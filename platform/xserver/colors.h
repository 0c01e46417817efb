// Colormaps as their windows hear of them.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

bool isInstalled(Id colormap);  // its windows show the right colours
// A ColormapNotify with the window's colormap as it is now. `isNew`: the window has got it just now.
void tellOfColormap(Window& window, bool isNew);

}  // namespace xserver
