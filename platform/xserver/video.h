// Video: the display driver's adaptors, as programs use them.
#pragma once

#include "platform/xserver/records.h"

namespace xserver {

void addVideo();                             // the extension, where the driver has an adaptor
void noteVideoWindow(const Window& window);  // another part of it shows, or it goes
void releaseVideoPorts(const Client& client);

}  // namespace xserver
