// The two passes that put halves from different pairs into one.
#include <algorithm>
#include <utility>

#include "client/shaders/fragment/depend.h"
#include "client/shaders/fragment/passes.h"

namespace {

// The one half that the pair uses, or 2.
unsigned onlyHalf(const DependRecord& record) {
  if (record.recordKind != DEPEND_ALU || halvesAreTied(record)) return 2;
  const bool rgb = isLive(record.half[0]), alpha = isLive(record.half[1]);
  return rgb == alpha ? 2 : alpha;
}

bool readsResult(const DependRecord& reader, const DependHalf& half) {
  return half.writeMask && UsesRegister(&reader, half.dest, half.writeMask);
}

// Whether half `h` of the record `last` cannot go up to `first`: some record that it would pass reads or writes its
// result, or writes what it reads.
bool InputsClobberedInRange(const DependGraph& graph, std::uint32_t first, std::uint32_t last, unsigned h) {
  const DependRecord& moved = graph.records[last];
  const DependHalf& half = moved.half[h];
  const auto isInTheWay = [&](const DependRecord& record) {
    if (readsResult(record, half) || (half.writeMask && WritesRegister(&record, half.dest, half.writeMask)))
      return true;
    for (unsigned i = 0; i < 6; ++i)
      if (const unsigned reads = slotReads(moved, i); reads && WritesRegister(&record, moved.sourceReg[i], reads))
        return true;
    return false;
  };
  return std::any_of(graph.records + first, graph.records + last, isInTheWay);
}

}  // namespace

std::uint32_t tavikPSOptPairNeighbours(const PassState& state) {
  DependRecord* records = state.graph->records;
  bool changed = false;
  for (std::uint32_t i = 1; i < state.graph->count; ++i) {
    DependRecord &earlier = records[i - 1], &later = records[i];
    const unsigned h = onlyHalf(earlier), other = onlyHalf(later);
    if (h + other != 1 || readsResult(later, earlier.half[h])) continue;
    // One of the two must be free to change its slots.
    if (MergeCoissue(later, earlier, h)) {
      changed = true;
    } else if (MergeCoissue(earlier, later, other)) {
      std::swap(earlier, later);
      changed = true;
    }
  }
  return changed ? state.clean() : 0;
}

std::uint32_t tavikPSOptCoissue(const PassState& state) {
  // Far enough for any shader that fits the chip's first generation; the time stays in proportion to longer ones.
  constexpr std::uint32_t reach = 64;
  DependRecord* records = state.graph->records;
  bool changed = false;
  for (std::uint32_t at = 0; at < state.graph->count; ++at) {
    const unsigned used = onlyHalf(records[at]);
    if (used == 2) continue;
    const std::uint32_t end = std::min(state.graph->count, at + reach);
    for (std::uint32_t i = at + 1; i < end; ++i) {
      DependRecord& partner = records[i];
      const unsigned h = used ^ 1;
      if (onlyHalf(partner) != h || InputsClobberedInRange(*state.graph, at, i, h)) continue;
      if (!MergeCoissue(records[at], partner, h)) continue;
      changed = true;
      break;
    }
  }
  return changed ? state.clean() : 0;
}
