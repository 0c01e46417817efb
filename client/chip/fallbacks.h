// Chooses between hardware and software transform, and between hardware and software rasteriser, for the next draw.
// arrays/punt.cpp and transformed/pick_transformed.cpp apply the choice.
#pragma once

#include "client/core/forward.h"

struct Fallbacks {
  bool softwareTransform;
  bool softwareRaster;  // only together with softwareTransform
};

// Coverage emulation (coverage.h) and texture units must be validated before. Compiles the variant of the vertex shader
// that the current state needs, and makes it current.
Fallbacks chooseFallbacks(ContextRecord* ctx);
