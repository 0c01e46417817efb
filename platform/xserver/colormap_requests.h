// Installed colormaps, and the events about colormap changes.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

bool isInstalled(Id colormap);  // its windows are shown with its colours
// Sends a ColormapNotify event for the window's current colormap. `isNew`: the window has just got it.
void notifyColormap(Window& window, bool isNew);

}  // namespace xserver
