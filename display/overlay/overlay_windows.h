#pragma once

#include "xf86window.h"

void installWindowProcedures(XServerScreen* running);
void installAccessSwitch(XScreen* screen);
extern "C" int miRegionBreak(XRegion* region);  // empties it until it is computed again
