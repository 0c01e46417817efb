// Chip or processor: the one place that decides who transforms the vertices of the next draw and who draws its pixels.
// Both validators obey it (arrays/punt.cpp, transformed/pick.cpp).
#pragma once

#include "client/core/forward.h"

struct Roads {
  bool processorTransforms;
  bool processorDraws;  // then it transforms too
};

// Changes nothing. The emulation of coverage (coverage.h) has been validated before, and so have the texture units.
Roads chooseRoads(ContextRecord* ctx);
