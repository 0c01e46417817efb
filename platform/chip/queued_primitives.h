// Queue of short primitives. Immediate mode produces many of them with few vertices each, too few to share among cores.
// So complete primitives are queued, each with the state of the registers, until there are many or their pixels are
// needed. Then all cores work on them, each on some whole primitives.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "platform/chip/chip.h"
#include "platform/chip/streamed_list.h"

namespace chip {

struct VertexSetup;

// A complete primitive. The elements of its VertexSetup point into `rows`. The lists are swapped for recycled ones.
struct CompletePrimitive {
  std::uint32_t code, count;
  StreamedList<std::array<float, 4>>& rows;
  std::vector<std::uint8_t>* edges = nullptr;  // null: all edge flags are 1
};
void queuePrimitive(Chip& chip, VertexSetup& setup, CompletePrimitive primitive);
// Draws all queued primitives. Must be called before any other draw, and before access to memory that they write.
void drawQueued(Chip& chip);
bool hasQueuedPrimitives(const Chip& chip);
// Can queued primitives write to these bytes?
bool queuedPrimitivesWrite(const Chip& chip, std::uint64_t address, std::uint64_t size);

}  // namespace chip
