// Pointer and keyboard: where they are, which window they act on, and who hears of it.
#pragma once
#include "platform/xserver/server.h"

namespace xserver {

inline constexpr uint8_t minimumKeycode = 8, maximumKeycode = 255;
inline constexpr int buttonCount = 9;  // the wheel's directions are buttons 4 to 7

// What a person does at the machine.
void movePointer(int x, int y);
void pressButton(uint8_t button, bool down);
void pressKey(uint8_t keycode, bool down);

Window& pointerWindow();
Window* focusTarget();  // null when keys go nowhere; the root when they follow the pointer

std::shared_ptr<Cursor> makeArrow();  // the pointer's usual image

void keepPointerOnScreen();  // after the screen has become smaller

// After the tree changed, and before a window stops being shown or being at all.
void updatePointerWindow();
void leaveWindow(Window& window);
void forgetWindow(Window& window);
void releaseGrabs(Client& client);

}  // namespace xserver
