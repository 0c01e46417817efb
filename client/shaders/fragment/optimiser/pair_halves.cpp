// The two passes that put halves from different pairs into one.
#include <algorithm>
#include <iterator>
#include <utility>

#include "client/shaders/fragment/optimiser/depend.h"
#include "client/shaders/fragment/optimiser/passes.h"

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

// Brings a pair's slots into an order in which another one can share them. False: there is none.
bool tavikPSOptMatchSlots(DependRecord& record, const DependRecord& other) {
  for (unsigned set = 0; set < 2; ++set) {
    const auto canShare = [&] {
      for (unsigned i = 3 * set; i < 3 * set + 3; ++i) {
        const std::uint16_t a = record.sourceReg[i], b = other.sourceReg[i];
        if (a != b && a != dependNoRegister && b != dependNoRegister) return false;
      }
      return true;
    };
    // One after the other, they lead through all six orders.
    constexpr unsigned exchanges[][2] = {{1, 2}, {0, 1}, {1, 2}, {0, 1}, {1, 2}};
    const auto* next = std::begin(exchanges);
    for (; !canShare(); ++next) {
      if (next == std::end(exchanges)) return false;
      tavikPSOptSwapSources(&record, set, (*next)[0], (*next)[1]);
    }
  }
  return true;
}

// Puts the one half of a neighbour beside that of the other. False: their sources do not fit together.
bool mergeNeighbours(DependRecord& into, DependRecord& from, unsigned h) {
  DependRecord merged = into;
  if (!tavikPSOptMatchSlots(merged, from)) return false;
  for (unsigned i = 0; i < 6; ++i)
    if (merged.sourceReg[i] == dependNoRegister) merged.sourceReg[i] = from.sourceReg[i];
  std::uint16_t operations[2];  // of the presubtract units, each of which may serve both
  for (unsigned unit = 0; unit < 2; ++unit) {
    const bool shared = presubSlotReads(into, 3 * unit) && presubSlotReads(from, 3 * unit);
    if (shared && into.half[unit].presubOp != from.half[unit].presubOp) return false;
    operations[unit] = (presubSlotReads(from, 3 * unit) ? from : into).half[unit].presubOp;
  }
  merged.half[h] = from.half[h];
  for (unsigned unit = 0; unit < 2; ++unit) merged.half[unit].presubOp = operations[unit];
  into = merged;
  clearHalf(from.half[h]);
  refreshDepend(into);
  refreshDepend(from);
  return true;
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
    if (mergeNeighbours(later, earlier, h)) {
      changed = true;
    } else if (mergeNeighbours(earlier, later, other)) {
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
      if (onlyHalf(partner) != h || InputsClobberedInRange(state.graph, at, i, h)) continue;
      if (!MergeCoissue(&records[at], &partner, h)) continue;
      changed = true;
      break;
    }
  }
  return changed ? state.clean() : 0;
}
