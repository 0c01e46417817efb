// Chip or processor: the one place that decides which of them transforms the vertices of the next draw, and which draws
// its pixels. arrays/punt.cpp and transformed/pick.cpp put the decision into effect.
#pragma once

#include "client/core/forward.h"

struct Fallbacks {
  bool softwareTransform;
  bool softwareRaster;  // only together with softwareTransform
};

// The emulation of coverage (coverage.h) and the texture units must have been validated before. Compiles the variant of
// the vertex shader that the present state needs, and makes it current.
Fallbacks chooseFallbacks(ContextRecord* ctx);
