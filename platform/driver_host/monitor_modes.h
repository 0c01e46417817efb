// The modes that every monitor section has.
#pragma once

#include <deque>

#include "platform/mainboard/timings.h"
#include "xf86.h"

XMode modeOf(const DisplayTiming& timing);
std::deque<XMode> standardModes();
XMode* linkModes(std::deque<XMode>& modes);
