// State of direct rendering, for the extension that reports it to clients.
#pragma once
#include "abi/dri_wire.h"
#include "platform/driver_host/driver_host.h"
#include "platform/xserver/direct.h"

namespace xserver {

struct DirectDevice {
  HostDirect* dri = nullptr;  // null: no direct rendering
  Window* fullScreen = nullptr;
};
extern DirectDevice device;

// Adds or releases a client's reference to the window's DRM drawable, which exists until the last one is released.
uint32_t addDirectClient(Window& window, Client& client);
void removeDirectClient(Window& window, Client& client);
void leaveFullScreen();

}  // namespace xserver
