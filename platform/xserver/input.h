// Pointer and keyboard: state, focus, grabs, and delivery of input events.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

inline constexpr uint8_t minimumKeycode = 8, maximumKeycode = 255;
inline constexpr int buttonCount = 9;  // the wheel's directions are buttons 4 to 7

// Input events. Scripts simulate the user with them.
void movePointer(int x, int y);
void pressButton(uint8_t button, bool down);
void pressKey(uint8_t keycode, bool down);

Window& pointerWindow();
Window* focusTarget();  // null: keys go nowhere; the root: keys go to the window under the pointer

std::shared_ptr<Cursor> makeArrow();  // the default cursor

void keepPointerOnScreen();  // called after the desktop has shrunk

// updatePointerWindow() is called after the window tree has changed, leaveWindow() when a window is unmapped,
// forgetWindow() when it is destroyed, and releaseGrabs() when a client disconnects.
void updatePointerWindow();
void leaveWindow(Window& window);
void forgetWindow(Window& window);
void releaseGrabs(Client& client);

}  // namespace xserver
