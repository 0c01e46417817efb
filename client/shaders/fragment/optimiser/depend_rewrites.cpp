// Changes of dependency records: the register or channel that an operand reads, and the pair that a half belongs to. If
// a change is not possible, the record stays as it was.
#include <algorithm>

#include "client/shaders/fragment/optimiser/depend.h"

// Occupied slots are found from the operands, not from the stored read masks, so callers can
// change operands and claim again before they refresh the record. An operand has a single slot
// number for both sets; channels from both therefore need the same index in each.
int claimSlot(DependRecord& record, std::uint16_t reg, unsigned channels) {
  unsigned busy = 0;  // one bit per slot
  for (const DependHalf& half : record.half)
    for (const std::uint32_t o : half.operand) {
      if (isConstantOperand(o)) continue;
      for (unsigned set = 0; set < 2; ++set) {
        if (!(o & OPERAND_RGB_SET << set)) continue;
        if (!isPresub(o))
          busy |= 1u << (3 * set + operandSource(o));
        else
          busy |= (presubReadsB(static_cast<std::uint8_t>(record.half[set].presubOp)) ? 3u : 1u) << 3 * set;
      }
    }
  const auto has = [&](unsigned i) { return busy >> i & 1 && record.sourceReg[i] == reg; };
  const bool rgb = channels & 7, alpha = channels & 8;
  // The first round only takes an index where a needed set already holds the register, which saves
  // slots. With the register in RGB slot 1 and channels 15, index 1 is chosen if alpha slot 1 is
  // unoccupied or holds it too. The second round takes the first index that fits.
  for (const bool shared : {true, false})
    for (unsigned i = 0; i < 3; ++i) {
      if (shared && !(rgb && has(i)) && !(alpha && has(i + 3))) continue;
      if (rgb && busy >> i & 1 && !has(i)) continue;
      if (alpha && busy >> (i + 3) & 1 && !has(i + 3)) continue;
      if (rgb) record.sourceReg[i] = reg;
      if (alpha) record.sourceReg[i + 3] = reg;
      return static_cast<int>(i);
    }
  return -1;
}

// All work is done on a copy, so each early return leaves both records untouched.
int MergeCoissue(DependRecord* record, DependRecord* other, unsigned h) {
  DependRecord &into = *record, &from = *other;
  DependRecord merged = into;
  DependHalf& half = merged.half[h];
  clearHalf(half);
  const std::uint16_t presubOp = half.presubOp;  // the other half may use it
  std::uint32_t operands[3];
  for (unsigned i = 0; i < 3; ++i) {
    const std::uint32_t o = from.half[h].operand[i];
    operands[i] = o;
    if (isConstantOperand(o)) continue;
    // The result comes from the unit of the old pair, whose inputs are not moved along.
    if (isPresub(o)) return 0;
    const std::uint16_t reg = from.sourceReg[operandSource(o) + (o & OPERAND_RGB_SET ? 0 : 3)];
    // claimSlot places one register, so an operand of both sets must find the same one in each.
    if ((o & OPERAND_SETS) == OPERAND_SETS && from.sourceReg[operandSource(o) + 3] != reg) return 0;
    const int slot = claimSlot(merged, reg, operandChannels(o));
    if (slot < 0) return 0;
    // The operand is stored at once, so that the next claimSlot sees its slot as occupied.
    half.operand[i] = operands[i] = (o & ~OPERAND_SOURCE) | static_cast<std::uint32_t>(slot);
  }
  // This also brings the old slot numbers and the old presubtract operation, which the next two
  // lines replace.
  half = from.half[h];
  half.presubOp = presubOp;
  std::copy_n(operands, 3, half.operand);
  into = merged;
  clearHalf(from.half[h]);
  refreshDepend(into);
  refreshDepend(from);
  return 1;
}

// `alphaSlot` must be 0 to 2, so the caller has to rule out the -1 of GetFreeAlphaAddress.
int ReplaceOperand(DependRecord* record, unsigned oldChannels, unsigned newChannels, int alphaSlot, std::uint16_t reg) {
  DependRecord changed = *record;
  for (unsigned i = 0; i < 2; ++i)  // the presubtract unit would still read the old channels
    if (changed.sourceReg[i] == reg && presubSlotReads(changed, i) & oldChannels) return 0;
  for (DependHalf& half : changed.half)
    for (std::uint32_t& o : half.operand)
      if (isRegisterOperand(o) && operandChannels(o) == oldChannels && changed.sourceReg[operandSource(o)] == reg)
        o = operandOf(static_cast<unsigned>(alphaSlot), newChannels) | (o & OPERAND_MODIFIERS);
  changed.sourceReg[3 + alphaSlot] = reg;
  refreshDepend(changed);
  // Only operands with exactly `oldChannels` were redirected. For old channel 1, an operand that
  // reads 7 still needs it, and the copy is dropped.
  if (UsesRegister(&changed, reg, oldChannels)) return 0;  // still read together with others
  *record = changed;
  return 1;
}

// Each operand is tried by itself: one that cannot be replaced is skipped, and the others may
// still change.
int ReplaceRegister(DependRecord* record, std::uint16_t oldRegister, std::uint16_t newRegister, unsigned half,
                    std::uint32_t newOperand, unsigned oldChannels) {
  int changed = 0;
  for (unsigned i = 0; i < 3; ++i) {
    const std::uint32_t o = record->half[half].operand[i];
    if (!isRegisterOperand(o) || (o & OPERAND_SETS) == OPERAND_SETS || operandChannels(o) & ~oldChannels) continue;
    if (record->sourceReg[operandSource(o) + (o & OPERAND_RGB_SET ? 0 : 3)] != oldRegister) continue;
    std::uint8_t lanes[3];
    for (unsigned c = 0; c < 3; ++c) {
      const unsigned lane = operandLane(o, c);
      // Chains the two swizzles: the channel that the operand takes from the old register selects
      // the component of the move's source. If the move reads channels 1, 2, 0 and the operand 2,
      // 2, 2, the result is 0, 0, 0. Channel 3 comes from an alpha operand, which has only
      // component 0.
      lanes[c] = static_cast<std::uint8_t>(operandLane(newOperand, lane == 3 ? 0 : lane));
    }
    const std::uint32_t direct = operandOfLanes(0, lanes);
    if (!direct) continue;
    DependRecord trial = *record;
    std::uint32_t& operand = trial.half[half].operand[i];
    // Gives up the operand's own slot first, so that claimSlot can reuse it if nothing else reads
    // it.
    operand = OPERAND_ZERO;
    const int slot = claimSlot(trial, newRegister, operandChannels(direct));
    if (slot < 0) continue;
    // `direct` was made for slot 0, so the slot number can simply be added to its bits.
    operand = direct | static_cast<std::uint32_t>(slot) | (o & OPERAND_MODIFIERS);
    *record = trial;
    changed = 1;
  }
  if (changed) refreshDepend(*record);
  return changed;
}

namespace {

// The presubtract unit reads slot 0. Makes room for `wanted` there by swapping slots, if possible.
bool SwapPresubtractSources(DependRecord& record, unsigned set, std::uint16_t wanted) {
  // Stops at the first slot that is empty or holds the register. The caller writes the register to
  // slot 0 afterwards, so an empty slot will do.
  for (unsigned i = 0; i < 3; ++i)
    if (const std::uint16_t reg = record.sourceReg[3 * set + i]; reg == wanted || reg == dependNoRegister)
      return !i || tavikPSOptSwapSources(&record, set, 0, i);
  return false;
}

}  // namespace

// The half's unit must be unused, because its operation and slot 0 are overwritten.
int SetPresubtractScaleBias(DependRecord* record, std::uint16_t expansion, std::uint16_t source, unsigned h,
                            unsigned channels) {
  const std::uint32_t set = h ? OPERAND_ALPHA_SET : OPERAND_RGB_SET;
  DependRecord changed = *record;
  std::uint32_t results[2][3] = {};  // operands that will read the unit's result
  for (unsigned i = 0; i < 2; ++i)
    for (unsigned j = 0; j < 3; ++j) {
      std::uint32_t& o = changed.half[i].operand[j];
      if (!isRegisterOperand(o) || !(o & set) || !(operandChannels(o) & channels) ||
          changed.sourceReg[3 * h + operandSource(o)] != expansion)
        continue;
      // The result can only stand in for an operand that reads this set alone, unrotated and
      // within `channels`. A single misfit cancels the whole change.
      if ((o & OPERAND_SETS) != set || operandRotation(o) || operandChannels(o) & ~channels) return 0;
      results[i][j] = (o & ~OPERAND_SOURCE) | OPERAND_PRESUB;
      // The unit computes 1 - 2a, the negative of the expansion. For a = 0.75 it gives -0.5
      // instead of 0.5, so the sign is flipped. Under an absolute value both are equal, and the
      // flip would be wrong.
      if (!(o & OPERAND_ABSOLUTE)) results[i][j] ^= OPERAND_NEGATE;
      // With a zero in its place, the slot of `expansion` can be released and used for `source`.
      o = OPERAND_ZERO;
    }
  tavikPSOptUpdateInputs(&changed);
  releaseUnreadSlots(changed);
  if (!SwapPresubtractSources(changed, h, source)) return 0;
  changed.sourceReg[3 * h] = source;
  changed.half[h].presubOp = NEUTRAL_1_MINUS_2A;
  // The operands follow only now, because tavikPSOptSwapSources does not move slots that the
  // presubtract unit reads.
  for (unsigned i = 0; i < 2; ++i)
    for (unsigned j = 0; j < 3; ++j)
      if (results[i][j]) changed.half[i].operand[j] = results[i][j];
  refreshDepend(changed);
  *record = changed;
  return 1;
}
