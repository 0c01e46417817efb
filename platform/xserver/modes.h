// Display modes, and the viewport: the visible part of the desktop. Initially the desktop has the size of the driver's
// frame buffer. Programs can make it smaller, or choose a mode that shows only a part of it.
#pragma once

#include <vector>

#include "platform/driver_host/region.h"
#include "xf86.h"

namespace xserver {

struct Client;
struct Window;

void startModes();  // after the screen has been created

// The driver's modes; the first is the initial one. If the driver sets no modes, they are just possible sizes of the
// desktop.
const std::vector<const XMode*>& displayModes();
const XMode& currentMode();
int refreshRate(const XMode& mode);  // Hz

// False: refused, nothing has changed.
bool switchMode(const XMode& mode);
bool resizeDesktop(int width, int height);
Box largestDesktop();

// A full-screen program, such as a game, changes mode and size only for its own window. If it ends without restoring
// them, the server does.
void saveModeBefore(const Client& client);    // called before a client changes mode or size
bool restoreModeAfter(const Client& client);  // called before its windows are destroyed; true: restored

// The visible part of the desktop. While panning is on, it follows the pointer.
Box viewport();
bool isFullScreen(const Window& window);  // covers the viewport, apart from windows above
void moveViewport(int x, int y);
void setPanning(bool on);
bool isPanning();
void followPointer(int x, int y);

}  // namespace xserver
