// What the display driver takes from the video BIOS before it sets a mode.
#pragma once

#include "display/screen_record.h"

extern "C" {
// Copies the BIOS, brings the chip up, finds the displays and decides how the desktop lies on them. False: the screen
// cannot start; the log says why.
int MolenGetBIOSParameters(XScreen* screen);
int MolenGetPLLParameters(XScreen* screen);
void MolenGetTmdsPllParameters(XScreen* screen);
}
