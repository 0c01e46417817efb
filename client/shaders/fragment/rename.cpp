// Packs a program's register names into as few of the chip's registers as it can.
#include <algorithm>

#include "client/shaders/fragment/depend.h"

namespace {

// Backwards over the program: a register is taken where it is read last and is free again before it is first written.
class Allocator {
 public:
  // Names from `base` on are whole registers. Those below are split, x y z in one place and w in another, and nothing
  // reaches both at once.
  Allocator(PSOptContext* context, std::uint32_t base)
      : names_(reinterpret_cast<Name*>(context->workArea)),
        free_(reinterpret_cast<std::uint8_t*>(names_ + context->workCapacity)),
        capacity_(context->workCapacity),
        base_(base) {
    std::fill_n(names_, capacity_, Name{});
    std::fill_n(free_, capacity_, all);
  }

  // Returns the channels that somebody reads. Without any the register becomes 0.
  unsigned write(std::uint16_t& reg, unsigned channels) {
    Name* name = find(reg);
    const unsigned wanted = name ? name->live & channels : 0;
    if (!wanted) {
      reg = 0;
      return 0;
    }
    const unsigned part = partOf(reg, channels);
    reg = name->place[part == w];
    name->live &= static_cast<std::uint8_t>(~channels);
    if (!(name->live & part)) free_[reg] |= static_cast<std::uint8_t>(part);
    return wanted;
  }

  void read(std::uint16_t& reg, unsigned channels) {
    if (!channels) {
      reg = neutralUnusedSource;
      return;
    }
    if (isNeutralConstant(reg)) return;
    Name* name = find(reg);
    if (!name) return;
    const unsigned part = partOf(reg, channels);
    std::uint16_t& place = name->place[part == w];
    if (!(name->live & part)) {
      std::uint8_t* found = std::find_if(free_, free_ + capacity_, [part](auto f) { return (f & part) == part; });
      if (found == free_ + capacity_) {
        full_ = true;
        return;
      }
      *found &= static_cast<std::uint8_t>(~part);
      place = static_cast<std::uint16_t>(found - free_);
    }
    name->live |= static_cast<std::uint8_t>(channels);
    reg = place;
  }

  bool full() const { return full_; }

 private:
  static constexpr std::uint8_t xyz = 7, w = 8, all = 15;
  struct Name {
    std::uint16_t place[2];
    std::uint8_t live;
  };

  unsigned partOf(std::uint16_t reg, unsigned channels) const { return reg >= base_ ? all : channels & xyz ? xyz : w; }
  // The two kinds share the table: whole registers stand at its end.
  Name* find(std::uint16_t reg) {
    const std::uint32_t at = reg < base_ || !base_ ? reg : capacity_ - 1 - (reg - base_);
    if (at >= capacity_) full_ = true;
    return at < capacity_ ? names_ + at : nullptr;
  }

  Name* names_;
  std::uint8_t* free_;
  std::uint32_t capacity_, base_;
  bool full_ = false;
};

void rename(Allocator& registers, NeutralInput& input) {
  input.routeColorDeadMask = input.routeTexDeadMask = 15;
  if (input.routeColorMode) {
    const unsigned wanted = registers.write(input.routeColorDest, 15);
    input.routeColorDeadMask = static_cast<std::uint8_t>(15 & ~wanted);
    if (!wanted) input.routeColorMode = 0;
  }
  if (input.routeTexEnable) {
    const unsigned wanted = registers.write(input.routeTexDest, 15);
    input.routeTexDeadMask = static_cast<std::uint8_t>(15 & ~wanted);
    if (!wanted) input.routeTexEnable = 0;
  }
  if (!input.routeColorMode) input.routeColorDest = input.routeColor = input.routeColorAdjust = 0;
  if (!input.routeTexEnable) input.routeTexDest = input.routeTexSet = input.routeTexAdjust = 0;
}

void rename(Allocator& registers, NeutralTexture& tex) {
  // A sample has no mask: one that nobody reads would still land somewhere.
  if (tex.texOp != NEUTRAL_TEX_KILL && (tex.texOp == NEUTRAL_TEX_NONE || !registers.write(tex.texDst, 15))) {
    tex.texOp = NEUTRAL_TEX_NONE;
    tex.texDst = tex.texCoord = tex.texUnit = 0;
    tex.texNoWrite = 15;
    return;
  }
  registers.read(tex.texCoord, 15u & ~tex.texNoWrite);
}

void rename(Allocator& registers, NeutralInstruction& slot) {
  NeutralAlu& pair = slot.alu;
  pair.rgbWriteMask = static_cast<std::uint8_t>(registers.write(pair.rgbDst, pair.rgbWriteMask));
  pair.alphaWrite = registers.write(pair.alphaDst, pair.alphaWrite ? 8 : 0) != 0;
  const DependRecord record = dependRecordOf(slot);
  for (unsigned i = 0; i < 3; ++i) {
    registers.read(pair.rgbSrc[i], slotReads(record, i));
    registers.read(pair.alphaSrc[i], slotReads(record, i + 3));
  }
}

}  // namespace

std::uint32_t tavikPSOptRenameRegsNeutral(PSOptContext* context, NeutralInstruction* program, std::uint32_t base) {
  Allocator registers(context, base);
  for (std::uint32_t i = program->header.count; i > 0; --i) {
    NeutralInstruction& slot = program[i];
    if (slot.kind == NEUTRAL_INPUT)
      rename(registers, slot.input);
    else if (slot.kind == NEUTRAL_TEXTURE)
      rename(registers, slot.tex);
    else
      rename(registers, slot);
  }
  if (registers.full()) return PSOPT_NO_MEMORY;
  markHazards(program);
  return tavikPSOptUpdateStats(program);
}
