// Who holds the selection that others may ask for.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

void releaseSelections(Client& client);
void releaseSelections(Window& window);

}  // namespace xserver
