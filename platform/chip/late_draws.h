// Vertices of immediate mode come a few at a time, in many short primitives and buffers, and none of these is worth a
// helper. So a primitive that is complete waits, with all that the registers said of it, until many are there or
// somebody must see what was drawn. Then all cores work on them, each on some whole primitives.
#pragma once

#include <cstdint>

#include "platform/chip/chip.h"

namespace chip {

struct VertexSetup;

// Takes the primitive that was written to registers; `setup` has its elements. False: it cannot wait.
bool drawLater(Chip& chip, VertexSetup& setup);
// Draws all that wait. Comes before any other draw, and before anybody looks at memory.
void drawLate(Chip& chip);
bool lateDrawsWait(const Chip& chip);
// Whether they may write to these bytes.
bool lateDrawsReach(const Chip& chip, std::uint64_t address, std::uint64_t size);

}  // namespace chip
