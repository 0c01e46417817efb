// The modes that every monitor section has.
#pragma once

#include <deque>

#include "xf86.h"

std::deque<XMode> standardModes();
XMode* linkModes(std::deque<XMode>& modes);
