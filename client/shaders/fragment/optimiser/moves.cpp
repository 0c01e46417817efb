// Passes that simplify single halves, so that moves and small steps disappear.
#include <algorithm>
#include <vector>

#include "client/shaders/fragment/optimiser/depend.h"
#include "client/shaders/fragment/optimiser/passes.h"

namespace {

bool isPlainMove(const DependHalf& half, float scale) {
  return isLive(half) && isMove(half) && half.scale == scale && !(half.flags & DEPEND_CLAMP) &&
         isRegisterOperand(half.operand[0]);
}

// Number of operands that read one of the channels. Reads of the presubtract result count for both of its slots.
unsigned operandsReading(const DependRecord& record, std::uint16_t reg, unsigned channels) {
  unsigned count = 0;
  for (const DependHalf& half : record.half)
    for (const std::uint32_t o : half.operand) {
      if (isConstantOperand(o)) continue;
      bool reads = false;
      for (unsigned set = 0; set < 2; ++set) {
        if (!(operandChannels(o) & channels & (set ? 8 : 7))) continue;
        const std::uint16_t* slots = record.sourceReg + 3 * set;
        reads |= isPresub(o) ? slots[0] == reg || slots[1] == reg : slots[operandSource(o)] == reg;
      }
      count += reads;
    }
  return count;
}

// Calls `change` with copies of all records that read the value which record `at` has written to the register's
// channels. The records change only if it succeeds for all of them.
template <class Change>
bool changeReaders(const DependGraph& graph, std::uint32_t at, std::uint16_t reg, unsigned channels,
                   std::vector<std::pair<std::uint32_t, DependRecord>>& readers, Change change) {
  readers.clear();
  unsigned live = channels;
  for (std::uint32_t i = at + 1; i < graph.count && live; ++i) {
    const DependRecord& record = graph.records[i];
    if (UsesRegister(&record, reg, live)) {
      DependRecord copy = record;
      if (live != channels || !change(i, copy)) return false;
      readers.emplace_back(i, copy);
    }
    for (const DependHalf& half : record.half)
      if (half.writeMask && half.dest == reg) live &= ~static_cast<unsigned>(half.writeMask);
  }
  for (const auto& [i, record] : readers) graph.records[i] = record;
  return true;
}

// Can a result for one channel of the register be written to its alpha channel instead? That must be free, and all
// readers of the result must be able to read it there.
bool alphaCanTake(const DependGraph& graph, std::uint32_t at, std::uint16_t reg, unsigned channel) {
  bool resultLives = true, alphaLives = true;  // until they are overwritten
  for (std::uint32_t i = at + 1; i < graph.count && (resultLives || alphaLives); ++i) {
    const DependRecord* record = &graph.records[i];
    if (alphaLives && UsesRegAlpha(record, reg)) return false;
    if (resultLives && UsesChannels(record, channel, reg) &&
        (!alphaLives || record->recordKind != DEPEND_ALU || MixedChannels(record, channel, reg) ||
         !AlphaAddressAvailable(record)))
      return false;
    if (WritesChannels(record, channel, reg)) resultLives = false;
    if (WritesRegAlpha(record, reg)) alphaLives = false;
  }
  return true;
}

}  // namespace

std::uint32_t tavikPSOptMoveScalarToAlpha(const PassState& state) {
  const DependGraph& graph = *state.graph;
  std::vector<std::pair<std::uint32_t, DependRecord>> readers;
  bool changed = false;
  for (std::uint32_t at = 0; at < graph.count; ++at) {
    DependRecord& record = graph.records[at];
    DependHalf &rgb = record.half[0], &alpha = record.half[1];
    if (record.recordKind != DEPEND_ALU || rgb.op != DEPEND_OTHER_HALF || rgb.outputMask || isLive(alpha)) continue;
    const unsigned channel = rgb.writeMask;
    const std::uint16_t reg = rgb.dest;
    if (!WritesSingleChannel(channel) || !alphaCanTake(graph, at, reg, channel)) continue;
    if (!changeReaders(graph, at, reg, channel, readers, [&](std::uint32_t, DependRecord& reader) {
          return ReplaceOperand(&reader, channel, 8, GetFreeAlphaAddress(&reader), reg);
        }))
      continue;
    alpha.dest = reg;
    alpha.writeMask = 8;
    alpha.scale = rgb.scale;
    alpha.flags |= rgb.flags & DEPEND_CLAMP;
    clearHalf(rgb);
    refreshDepend(record);
    changed = true;
  }
  return changed ? state.clean() : 0;
}

namespace {

struct MovedRegister {
  std::uint16_t reg;
  unsigned channels;  // 0: both sets are read, or no register

  bool isAlpha() const { return channels & 8; }
};
// Source of a plain move.
MovedRegister tavikPSOptMoveSourceRegister(const DependRecord& record, const DependHalf& move) {
  const unsigned slot = operandSource(move.operand[0]);
  const unsigned rgb = move.rgbSetReads[slot], alpha = move.alphaSetReads[slot];
  if (rgb && alpha) return {};
  return alpha ? MovedRegister{record.sourceReg[slot + 3], alpha} : MovedRegister{record.sourceReg[slot], rgb};
}

// Is the move at `at` the only reader of the result of `half`, at `from`?
bool tavikPSOptCanFoldScale(const DependGraph& graph, std::uint32_t from, std::uint32_t at, const DependHalf& half) {
  if (half.flags & DEPEND_CLAMP || half.outputMask) return false;
  if (operandsReading(graph.records[at], half.dest, half.writeMask) != 1) return false;
  unsigned live = half.writeMask;
  for (std::uint32_t i = from + 1; i < graph.count && live; ++i) {
    if (i != at && UsesRegister(&graph.records[i], half.dest, live)) return false;
    for (const DependHalf& writer : graph.records[i].half)
      if (writer.writeMask && writer.dest == half.dest) live &= ~static_cast<unsigned>(writer.writeMask);
  }
  return true;
}

// Doubles the scale of the half that computes the source of the move at `at`. False: not possible.
bool tavikPSOptDoubleProducerScale(const DependGraph& graph, std::uint32_t at, const MovedRegister& moved) {
  std::uint32_t from = at;
  while (from > 0 && !WritesRegister(&graph.records[from - 1], moved.reg, moved.channels)) --from;
  if (!from || graph.records[from - 1].recordKind != DEPEND_ALU) return false;
  DependRecord& producer = graph.records[--from];
  DependHalf& half = producer.half[moved.isAlpha()];
  if (half.dest != moved.reg || moved.channels & ~half.writeMask || half.scale > 4) return false;
  if (!tavikPSOptCanFoldScale(graph, from, at, half)) return false;
  half.scale *= 2;
  refreshDepend(producer);
  return true;
}

}  // namespace

std::uint32_t tavikPSOptFoldDoublingMoves(const PassState& state) {
  const DependGraph& graph = *state.graph;
  bool changed = false;
  for (std::uint32_t at = 0; at < graph.count; ++at) {
    DependRecord& record = graph.records[at];
    for (unsigned h = 0; h < 2 && record.recordKind == DEPEND_ALU; ++h) {
      DependHalf& move = record.half[h];
      if (!isPlainMove(move, 2) || halvesAreTied(record)) continue;
      const MovedRegister moved = tavikPSOptMoveSourceRegister(record, move);
      if (!moved.channels || moved.reg & neutralConstant || !tavikPSOptDoubleProducerScale(graph, at, moved)) continue;
      move.scale = 1;
      refreshDepend(record);
      changed = true;
    }
  }
  return changed ? state.clean() : 0;
}

std::uint32_t tavikPSOptForwardMoves(const PassState& state) {
  const DependGraph& graph = *state.graph;
  bool changed = false;
  for (std::uint32_t at = 0; at < graph.count; ++at) {
    const DependRecord& record = graph.records[at];
    for (unsigned h = 0; h < 2 && record.recordKind == DEPEND_ALU; ++h) {
      const DependHalf move = record.half[h];
      const std::uint32_t o = move.operand[0];
      if (!isPlainMove(move, 1) || !move.writeMask || o & OPERAND_MODIFIERS) continue;
      const auto [reg, reads] = tavikPSOptMoveSourceRegister(record, move);
      if (!reads || WritesRegister(&record, reg, reads)) continue;
      for (std::uint32_t i = at + 1; i < graph.count; ++i) {
        DependRecord& reader = graph.records[i];
        if (reader.recordKind == DEPEND_ALU && UsesRegister(&reader, move.dest, move.writeMask)) {
          for (unsigned half = 0; half < 2; ++half)
            changed |= ReplaceRegister(&reader, move.dest, reg, half, o, move.writeMask) != 0;
        }
        if (WritesRegister(&reader, move.dest, move.writeMask) || WritesRegister(&reader, reg, reads)) break;
      }
    }
  }
  return changed ? state.clean() : 0;
}

namespace {

// Does the half compute 2a - 1, without swizzle? The presubtract unit computes the negative of that.
bool isSignedExpansion(const DependRecord& record, unsigned h, const KnownConstants& constants) {
  const DependHalf& half = record.half[h];
  if (!half.writeMask || half.outputMask || half.op != DEPEND_MAD || half.scale != 1 || half.flags & DEPEND_CLAMP)
    return false;
  const std::uint32_t a = half.operand[0], k = half.operand[1];
  if (half.operand[2] != (OPERAND_ONE | OPERAND_NEGATE) || !isRegisterOperand(a) || !isRegisterOperand(k)) return false;
  if (half.argFlags[0] || k & OPERAND_MODIFIERS) return false;
  const bool alpha = operandChannels(k) & 8;
  if (alpha && operandChannels(k) & 7) return false;
  return IsConstantTwo(&constants, record.sourceReg[operandSource(k) + (alpha ? 3 : 0)], operandChannels(k));
}

}  // namespace

std::uint32_t tavikPSOptFoldSignedExpand(const PassState& state) {
  const DependGraph& graph = *state.graph;
  std::vector<std::pair<std::uint32_t, DependRecord>> readers;
  bool changed = false;
  for (std::uint32_t at = 0; at < graph.count; ++at)
    for (unsigned h = 0; h < 2; ++h) {
      const DependRecord& record = graph.records[at];
      if (record.recordKind != DEPEND_ALU || !isSignedExpansion(record, h, *state.constants)) continue;
      const std::uint16_t expansion = record.half[h].dest,
                          source = record.sourceReg[operandSource(record.half[h].operand[0]) + 3 * h];
      const unsigned written = record.half[h].writeMask;
      std::uint32_t rewritten = at;
      while (rewritten < graph.count && !WritesRegister(&graph.records[rewritten], source, written)) ++rewritten;
      changed |= changeReaders(graph, at, expansion, written, readers, [&](std::uint32_t i, DependRecord& reader) {
        return i <= rewritten && reader.recordKind == DEPEND_ALU && PresubtractAvailable(&reader, h) &&
               !UsesRegisterSuperset(&reader, expansion, written) &&
               SetPresubtractScaleBias(&reader, expansion, source, h, written);
      });
    }
  return changed ? state.clean() : 0;
}
