#pragma once

#include "xf86window.h"

void installWindowProcedures(XServerScreen* running);
void installAccessSwitch(XScreen* screen);
extern "C" int miRegionBreak(XRegion* region);  // empty, until it is worked out anew
