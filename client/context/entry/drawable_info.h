// What the X server reports about a drawable.
#pragma once

#include <cstdint>

#include "abi/word.h"

struct DrawableInfo {
  std::uint32_t index;      // in the shared page's table
  std::uint32_t lastStamp;  // the drawable's stamp in that table at the time of the report
  std::int32_t x, y, width, height;
  std::int32_t clipCount;
  ClipRect* clips;
};
