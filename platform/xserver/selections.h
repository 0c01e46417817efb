// Owners of selections, for copy and paste between clients.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

void releaseSelections(Client& client);
void releaseSelections(Window& window);

}  // namespace xserver
