// The screen as a PNG file.
#pragma once
#include <string>

#include "platform/xserver/server.h"

namespace xserver {

// The file appears whole or not at all. Returns an error text, empty when it was written.
std::string savePicture(const std::string& path);

// When a program ends, its windows go one after the other, and with them what one may want to see. So with
// keepLastPicture the screen is remembered before the first of them disappears. That picture is the last one until
// something is drawn or shown again.
void keepLastPicture();
void rememberScreen(const Window& vanishing);
void forgetLastPicture();
std::string saveLastPicture(const std::string& path);

}  // namespace xserver
