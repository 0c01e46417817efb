// The screen as a PNG file.
#pragma once
#include <string>

#include "platform/xserver/server.h"

namespace xserver {

// The file is never visible half written. Returns an error message; empty: success.
std::string savePicture(const std::string& path);

// When a program ends, its windows disappear one after the other. With keepLastPicture the server copies the screen
// before the first one does. That copy is the last picture until something is drawn, or a window is mapped where it can
// be seen. A window that is uncovered does not count: a game that leaves full screen at its end moves its window, which
// loses its contents, under the one that covers the screen, and then unmaps that one. Direct rendering to such a window
// is noticed once it shows more than its background.
void keepLastPicture();
void rememberScreen(const Window& vanishing);
void noteLostContents(const Window& window);  // all of them
void forgetLastPicture();
void forgetPictureIfRendered();  // by direct rendering, which no request reports
std::string saveLastPicture(const std::string& path);

}  // namespace xserver
