#pragma once

#include "platform/gl/displays.h"

// Loads the driver that the X server names for the screen, and initialises the screen with it. If that fails,
// `screen->driver.driverScreen` stays null.
void startDriver(_XDisplay*, int number, ScreenRecord* screen);
