// The parts of a 2D operation that clipping leaves, as rectangles that do not overlap.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/chip/chip.h"

namespace chip {

struct Rectangle {
  std::int32_t left, top, right, bottom;  // right and bottom are exclusive
  bool empty() const { return left >= right || top >= bottom; }
};

// `clipped`: bit 3 of the operation's control word.
std::vector<Rectangle> visibleParts(Chip& chip, Rectangle area, bool clipped);

}  // namespace chip
