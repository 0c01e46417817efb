// The state behind direct.h, for the extension that hands it to clients.
#pragma once
#include "abi/dri_wire.h"
#include "platform/driver_host/driver_host.h"
#include "platform/xserver/direct.h"

namespace xserver {

struct DirectDevice {
  HostDirect* dri = nullptr;  // null: there is none
  Window* fullScreen = nullptr;
};
extern DirectDevice device;

// A client's claims on a window: it stays a drawable of the device until the last one is gone.
uint32_t useDirectly(Window& window, Client& client);
void stopUsing(Window& window, Client& client);
void leaveFullScreen();

}  // namespace xserver
