// Dead code elimination and register renaming, in one pass from the end of the program.
#include <algorithm>
#include <bit>
#include <iterator>

#include "client/shaders/fragment/optimiser/depend.h"

namespace {

// State of an old register number during the backward pass: the channels that later records still
// read, and the new name of that live range.
struct Register {
  std::uint16_t name, live;
};

// Records must be visited from last to first. A read makes channels live and, if none were, starts
// a range with a new name; the write that covers the last live channel ends it.
class Squeeze {
 public:
  // `limit` 0: every live range gets a register of its own; the chip's registers are allocated later.
  Squeeze(std::byte* area, std::uint32_t capacity, std::uint32_t limit)
      : registers_(reinterpret_cast<Register*>(area)), capacity_(capacity), limit_(limit) {
    std::fill_n(registers_, capacity, Register{});
  }

  // False: out of registers.
  bool visit(DependRecord& record) {
    if (record.recordKind == DEPEND_ALU) {
      for (unsigned h = 0; h < 2; ++h) dropSelfCopy(record, h);
      for (DependHalf& half : record.half) trimOutput(half);
    }
    std::uint16_t names[2];
    std::uint16_t written[2] = {};
    // Tests both halves against the same state before the next loop releases anything. `written`
    // keeps the original mask, because writeMask may shrink here or grow to 15.
    for (unsigned h = 0; h < 2; ++h) {
      DependHalf& half = record.half[h];
      if (!half.writeMask) continue;
      if (half.dest >= capacity_) return false;
      Register& to = registers_[half.dest];
      names[h] = to.name;
      written[h] = half.writeMask;
      half.writeMask &= to.live;
      // Records other than ALU pairs are not trimmed by channel: if only channel 1 is live, the
      // mask is still 15.
      if (half.writeMask && record.recordKind != DEPEND_ALU) half.writeMask = 15;
    }
    for (unsigned h = 0; h < 2; ++h) {
      DependHalf& half = record.half[h];
      if (written[h]) release(registers_[half.dest], written[h]);
      half.dest = half.writeMask ? names[h] : 0;
      if (isLive(half) || record.recordKind == DEPEND_ALU) continue;
      // Otherwise a dead record would keep its inputs alive.
      std::ranges::fill(half.rgbSetReads, 0);
      std::ranges::fill(half.alphaSetReads, 0);
    }
    // Reads come after writes because the pass runs backwards. In r0 = r0 + 1, the write ends the
    // later range and the read then starts another one.
    tavikPSOptUpdateInputs(&record);
    for (unsigned i = 0; i < 6; ++i)
      if (!read(record.sourceReg[i], slotReads(record, i))) return false;
    if (record.recordKind != DEPEND_ALU) return true;
    // Renaming changes the register numbers, so the slots have to be put in order again.
    for (unsigned set = 0; set < 2; ++set) tavikPSOptSortInputs(&record, set);
    tavikPSOptCanonDepend(&record);
    return true;
  }

  std::uint32_t names() const { return next_; }

 private:
  bool takeName(std::uint16_t& name) {
    std::uint32_t first = next_;
    // Lowest free register: with 0, 1 and 3 taken, it is 2. There is one bit per register, so the
    // limit must not exceed 64.
    if (limit_) first = static_cast<std::uint32_t>(std::countr_one(taken_));
    if (first >= (limit_ ? limit_ : capacity_)) return false;
    taken_ |= limit_ ? std::uint64_t{1} << first : 0;
    next_ = std::max(next_, first + 1);
    name = static_cast<std::uint16_t>(first);
    return true;
  }
  void release(Register& reg, std::uint16_t channels) {
    // The name of a range that has ended may already belong to another register, whose bit must
    // stay set.
    if (!reg.live) return;
    reg.live &= static_cast<std::uint16_t>(~channels);
    if (limit_ && !reg.live) taken_ &= ~(std::uint64_t{1} << reg.name);
  }

  static void dropSelfCopy(DependRecord& record, unsigned h) {
    DependHalf& half = record.half[h];
    const std::uint32_t a = half.operand[0];
    if ((half.flags & (DEPEND_COPY | DEPEND_COPY_NEGATED | DEPEND_COPY_ABSOLUTE)) != DEPEND_COPY) return;
    if (isConstantOperand(a) || half.dest != record.sourceReg[3 * h + operandSource(a)]) return;
    // Drops the write only if the source covers all its channels; a copy of channel 1 to mask 7
    // stays. Outputs of the half are kept.
    if (!(half.writeMask & ~operandChannels(a))) half.writeMask = 0;
  }

  void trimOutput(DependHalf& half) {
    if (half.target >= std::size(needed_)) return;
    // The last write to an output counts. After a record with mask 15 for a target, earlier colour
    // writes to it are trimmed to 0.
    half.outputMask &= (needed_[half.target] & 15) | (needed_[0] & 16);
    needed_[half.target] &= static_cast<std::uint16_t>(~(half.outputMask & 15));
    needed_[0] &= static_cast<std::uint16_t>(~(half.outputMask & 16));
  }

  bool read(std::uint16_t& reg, unsigned channels) {
    if (!channels) {
      reg = dependNoRegister;
      return true;
    }
    // Constants keep their number and have no live range.
    if (reg & neutralConstant) return true;
    if (reg >= capacity_) return false;
    Register& from = registers_[reg];
    if (!from.live && !takeName(from.name)) return false;
    from.live |= static_cast<std::uint16_t>(channels);
    reg = from.name;
    return true;
  }

  Register* registers_;
  std::uint32_t capacity_, limit_, next_ = 0;
  std::uint64_t taken_ = 0;                     // registers in use, if there is a limit
  std::uint16_t needed_[4] = {31, 15, 15, 15};  // output channels; depth belongs to the first
};

}  // namespace

std::uint32_t tavikPSOptKillAndSqueeze(PSOptContext* context, DependGraph* graph, std::uint32_t registers) {
  Squeeze squeeze(graph->workArea, context->workCapacity, registers);
  for (std::uint32_t i = graph->count; i-- > 0;)
    if (!squeeze.visit(graph->records[i])) return registers ? PSOPT_TEMPORARIES : PSOPT_NO_MEMORY;
  const auto dead = [](const DependRecord& record) { return !isLive(record.half[0]) && !isLive(record.half[1]); };
  DependRecord* end = std::remove_if(graph->records, graph->records + graph->count, dead);
  graph->count = static_cast<std::uint32_t>(end - graph->records);
  graph->tempCount = squeeze.names();
  return graph->count ? 0u : PSOPT_NOTHING_LEFT;
}
