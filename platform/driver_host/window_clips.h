#pragma once

#include "xf86window.h"

void startWindows(XServerScreen& screen);  // sets the procedures that a driver may wrap
