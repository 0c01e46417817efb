// The state behind direct.h, for the extensions that hand it to clients.
#pragma once
#include <string>

#include "abi/dri_wire.h"
#include "abi/sarea.h"
#include "platform/xserver/direct.h"
#include "platform/xserver/driver.h"

namespace xserver {

struct DirectDevice {
  DriverScreen screen;
  std::string busId;
  Word sareaHandle = 0;
  Sarea* sarea = nullptr;  // null: there is no device
  uint32_t context = 0;    // the server's own, for the hardware lock
  uint32_t lockId = 0;     // the server's, for the drawable lock
  Window* fullScreen = nullptr;
};
extern DirectDevice device;

// A client's claims on a window: it stays a drawable of the device as long as somebody uses it.
uint32_t useDirectly(Window& window, Client& client);
void stopUsing(Window& window, Client& client);
void leaveFullScreen();
std::vector<WireClip> wireClips(const Region& region);

}  // namespace xserver
