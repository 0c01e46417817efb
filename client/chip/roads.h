// Chip or processor: the one place that decides who transforms the vertices of the next draw and who draws its pixels.
// Both validators obey it (arrays/punt.cpp, transformed/pick.cpp).
#pragma once

#include "client/core/forward.h"

struct Roads {
  bool processorTransforms;
  bool processorDraws;  // then it transforms too
};

// The emulation of coverage (coverage.h) and the texture units must have been validated before. Compiles the variant of
// the vertex shader that the present state needs, and makes it current.
Roads chooseRoads(ContextRecord* ctx);
