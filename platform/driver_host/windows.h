#pragma once

#include "xf86window.h"

void startWindows(XServerScreen& screen);  // the procedures that a driver's layer may wrap
