#pragma once

#include "platform/gl/displays.h"

// Loads the driver that the X server names for the screen, and initialises the screen with it. Returns the driver's
// screen. Null: that failed.
void* startDriver(_XDisplay*, int number, ScreenRecord* screen);
