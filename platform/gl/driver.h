#pragma once

#include "platform/gl/displays.h"

// Loads the driver that the X server names for the screen and lets it take the screen. Without one the record's driver
// part stays empty.
void startDriver(_XDisplay*, int number, ScreenRecord* screen);
