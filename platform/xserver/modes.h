// The display's modes, and which part of the desktop it shows. The desktop is as large as the driver's frame buffer at
// first; programs may make it smaller, and show less of it than there is.
#pragma once

#include <vector>

#include "platform/driver_host/region.h"
#include "xf86.h"

namespace xserver {

struct Client;

void startModes();  // once the screen is there

// The driver's modes, the first one being the one that the server started with. Where the driver sets none, they are
// sizes that the desktop can take.
const std::vector<const XMode*>& displayModes();
const XMode& currentMode();
int refreshRate(const XMode& mode);  // Hz

// False: the display stays as it is.
bool switchMode(const XMode& mode);
bool resizeDesktop(int width, int height);
Box largestDesktop();

// A program that fills the screen with a window, as games do, has chosen mode and size for this window alone: when it
// ends without setting them back, the server does.
void noteModeChooser(const Client& client);  // goes before each change by a client
bool leaveModeOf(const Client& client);      // while its windows are still there; whether the screen has changed

// What shows of the desktop. While the display pans, that follows the pointer.
Box viewport();
void moveViewport(int x, int y);
void setPanning(bool on);
bool isPanning();
void followPointer(int x, int y);

}  // namespace xserver
