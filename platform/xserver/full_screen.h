// Full screen without a window manager: the server itself handles _NET_WM_STATE_FULLSCREEN.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

void handleStateMessage(const xEvent& event);  // sent to the root window
void fillScreenIfAsked(Window& window);        // before it is mapped: its property may ask for full screen

}  // namespace xserver
