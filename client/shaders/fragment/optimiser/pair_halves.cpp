// Passes that combine halves of different pairs.
#include <algorithm>
#include <iterator>
#include <utility>

#include "client/shaders/fragment/optimiser/depend.h"
#include "client/shaders/fragment/optimiser/passes.h"

namespace {

// The only live half of the pair; 2: both or none, or they cannot be separated.
unsigned onlyHalf(const DependRecord& record) {
  if (record.recordKind != DEPEND_ALU || halvesAreTied(record)) return 2;
  const bool rgb = isLive(record.half[0]), alpha = isLive(record.half[1]);
  return rgb == alpha ? 2 : alpha;
}

bool readsResult(const DependRecord& reader, const DependHalf& half) {
  return half.writeMask && UsesRegister(&reader, half.dest, half.writeMask);
}

// Reorders the pair's source slots so that another pair can share them. False: not possible.
bool tavikPSOptMatchSlots(DependRecord& record, const DependRecord& other) {
  for (unsigned set = 0; set < 2; ++set) {
    const auto canShare = [&] {
      for (unsigned i = 3 * set; i < 3 * set + 3; ++i) {
        const std::uint16_t a = record.sourceReg[i], b = other.sourceReg[i];
        if (a != b && a != dependNoRegister && b != dependNoRegister) return false;
      }
      return true;
    };
    // Applied one after the other, they give all six orders.
    constexpr unsigned exchanges[][2] = {{1, 2}, {0, 1}, {1, 2}, {0, 1}, {1, 2}};
    const auto* next = std::begin(exchanges);
    for (; !canShare(); ++next) {
      if (next == std::end(exchanges)) return false;
      tavikPSOptSwapSources(&record, set, (*next)[0], (*next)[1]);
    }
  }
  return true;
}

// Moves half `h` of a neighbouring pair to this one. False: the sources do not fit into one pair.
bool mergeNeighbours(DependRecord& into, DependRecord& from, unsigned h) {
  DependRecord merged = into;
  if (!tavikPSOptMatchSlots(merged, from)) return false;
  for (unsigned i = 0; i < 6; ++i)
    if (merged.sourceReg[i] == dependNoRegister) merged.sourceReg[i] = from.sourceReg[i];
  std::uint16_t operations[2];  // of the presubtract units; both halves can use the same one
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
    // Tries both directions, as only the slots of the receiving pair are reordered.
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
  // Covers every shader that fits into Tavik's 64 pairs; for longer ones, the run time stays linear.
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
