// Queries on dependency records. These store, for each half and source slot, which channels are read.
#include <algorithm>
#include <bit>

#include "client/shaders/fragment/optimiser/depend.h"

namespace {

// Does `test` accept the channels that a half reads from the register, for any slot that holds it?
template <class Test>
int reads(const DependRecord& record, std::uint16_t reg, Test test) {
  // A register may be in slots of both sets, so all six are tried. `test` gets the mask of one
  // half in one slot at a time; masks are not joined first, which matters to the tests for
  // additional channels.
  for (unsigned i = 0; i < 6; ++i) {
    if (record.sourceReg[i] != reg) continue;
    for (const DependHalf& half : record.half)
      if (test(unsigned{i < 3 ? half.rgbSetReads[i] : half.alphaSetReads[i - 3]})) return 1;
  }
  return 0;
}

}  // namespace

int WritesSingleChannel(unsigned mask) { return std::has_single_bit(mask & 15); }

int WritesRegister(const DependRecord* record, std::uint16_t reg, unsigned channels) {
  return std::ranges::any_of(record->half,
                             [&](const DependHalf& h) { return h.dest == reg && h.writeMask & channels; });
}

// Each half that writes the register strikes its channels off. For channels 15, masks 7 and 8
// leave 8 and then 0, so the two halves can cover the request together.
int WritesChannels(const DependRecord* record, unsigned channels, std::uint16_t reg) {
  for (const DependHalf& half : record->half)
    if (half.dest == reg) channels &= ~unsigned{half.writeMask};
  return !channels;
}

int WritesRegAlpha(const DependRecord* record, std::uint16_t reg) {
  const DependHalf& alpha = record->half[ALPHA_HALF];
  return alpha.dest == reg && alpha.writeMask & 8;
}

int UsesRegister(const DependRecord* record, std::uint16_t reg, unsigned channels) {
  return reads(*record, reg, [channels](unsigned read) { return read & channels; });
}

int UsesRegisterSuperset(const DependRecord* record, std::uint16_t reg, unsigned channels) {
  // With channels 1, a read of 7 counts, as it also takes 6; a read of 1 does not.
  return reads(*record, reg, [channels](unsigned read) { return read & channels && read & ~channels; });
}

int UsesChannels(const DependRecord* record, unsigned channels, std::uint16_t reg) {
  return UsesRegister(record, reg, channels);
}

int MixedChannels(const DependRecord* record, unsigned channels, std::uint16_t reg) {
  // Unlike UsesRegisterSuperset, a smaller read counts too: for channels 3, a read of 1 is mixed.
  return reads(*record, reg, [channels](unsigned read) { return read & channels && read != channels; });
}

int UsesRegAlpha(const DependRecord* record, std::uint16_t reg) { return UsesChannels(record, 8, reg); }

int GetFreeAlphaAddress(const DependRecord* record) {
  // The index counts from the start of the alpha set, which is what ReplaceOperand expects as
  // `alphaSlot`.
  const std::uint16_t* slots = record->sourceReg + 3;
  const std::uint16_t* found = std::find(slots, slots + 3, dependNoRegister);
  return found == slots + 3 ? -1 : static_cast<int>(found - slots);
}

int AlphaAddressAvailable(const DependRecord* record) { return GetFreeAlphaAddress(record) >= 0; }

int IsConstantTwo(const KnownConstants* constants, std::uint16_t reg, unsigned channels) {
  // The low 15 bits are the index of the constant. One whose value is not known gives 0.
  if (!isNeutralConstant(reg) || !constants->has(reg & 0x7FFF)) return 0;
  for (unsigned c = 0; c < 4; ++c)
    if (channels >> c & 1 && constants->value[reg & 0x7FFF][c] != 2) return 0;
  return 1;
}

// The unit reads slot 0 of its set whatever it computes, and slot 1 only for some operations, so
// slot 0 is enough to tell.
int PresubtractAvailable(const DependRecord* record, unsigned half) { return !presubSlotReads(*record, 3 * half); }

int InputsClobberedInRange(const DependGraph* graph, std::uint32_t first, std::uint32_t last, unsigned h) {
  const DependRecord& moved = graph->records[last];
  const DependHalf& half = moved.half[h];
  if (std::ranges::any_of(half.operand, [](std::uint32_t o) { return !isConstantOperand(o) && isPresub(o); })) return 1;
  const auto isInTheWay = [&](const DependRecord& record) {
    if (half.writeMask &&
        (UsesRegister(&record, half.dest, half.writeMask) || WritesRegister(&record, half.dest, half.writeMask)))
      return true;
    // slotReads joins both halves of the moved record, so inputs of its other half count as well.
    for (unsigned i = 0; i < 6; ++i)
      if (const unsigned reads = slotReads(moved, i); reads && WritesRegister(&record, moved.sourceReg[i], reads))
        return true;
    return false;
  };
  // Record `first` is tested too, since the half would share its pair and miss what it writes;
  // `last` itself is not.
  return std::any_of(graph->records + first, graph->records + last, isInTheWay);
}
