// Video: the display driver's adaptors, through the XVideo extension.
#pragma once

#include "platform/xserver/records.h"

namespace xserver {

void addVideo();                         // adds the extension if the driver has an adaptor
void stopVideoIn(const Window& window);  // its visible region has changed, or it is destroyed
void releaseVideoPorts(const Client& client);

}  // namespace xserver
