// Vertices of immediate mode come a few at a time, in many short primitives, packets and buffers, and none of these is
// worth a helper. So a primitive that is complete waits, with all that the registers said of it, until many are there
// or the pixels are needed. Then all cores work on them, each on some whole primitives.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "platform/chip/chip.h"
#include "platform/chip/for_others.h"

namespace chip {

struct VertexSetup;

// A complete primitive; `setup` has its elements, which lie in `rows`. Both lists are taken, for others in return.
struct WholePrimitive {
  std::uint32_t code, count;
  ForOthers<std::array<float, 4>>& rows;
  std::vector<std::uint8_t>& edges;
};
void drawLater(Chip& chip, VertexSetup& setup, WholePrimitive primitive);
// Draws all that wait. Comes before any other draw or access to memory.
void drawLate(Chip& chip);
bool lateDrawsWait(const Chip& chip);
// Whether they may write to these bytes.
bool lateDrawsReach(const Chip& chip, std::uint64_t address, std::uint64_t size);

}  // namespace chip
