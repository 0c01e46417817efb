// What the optimiser's passes use to look at dependency records and to change them. Code that changes a record of an
// ALU pair by hand calls tavikPSOptUpdateInputs and tavikPSOptCanonDepend afterwards, or refreshDepend for both.
#pragma once

#include <cstdint>

#include "client/shaders/fragment/optimiser/psopt.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

// Bits 0-1 source, 8-9 register sets, 16-20 channels, 24-25 rotation, 28-29 modifiers.
enum DependOperand : std::uint32_t {
  OPERAND_SOURCE = 3,
  OPERAND_PRESUB = 3,  // as a source
  OPERAND_RGB_SET = 1u << 8,
  OPERAND_ALPHA_SET = 2u << 8,
  OPERAND_SETS = 3u << 8,
  OPERAND_CHANNELS = 31u << 16,
  OPERAND_ZERO = 0x10u << 16,
  OPERAND_HALF = 0x11u << 16,
  OPERAND_ONE = 0x12u << 16,
  OPERAND_ROTATION = 3u << 24,
  OPERAND_NEGATE = 1u << 28,
  OPERAND_ABSOLUTE = 2u << 28,
  OPERAND_MODIFIERS = 3u << 28,
};
extern "C" const std::uint32_t tavikPSOptStd0Opnd, tavikPSOptStd1Opnd;

constexpr unsigned operandSource(std::uint32_t o) { return o & OPERAND_SOURCE; }
constexpr unsigned operandChannels(std::uint32_t o) { return o >> 16 & 31; }
constexpr unsigned operandRotation(std::uint32_t o) { return o >> 24 & 3; }
constexpr bool isPresub(std::uint32_t o) { return operandSource(o) == OPERAND_PRESUB; }
constexpr bool isConstantOperand(std::uint32_t o) { return operandChannels(o) >= 0x10; }
// Reads one of the three slots.
constexpr bool isRegisterOperand(std::uint32_t o) { return !isConstantOperand(o) && !isPresub(o); }
constexpr std::uint32_t operandOf(unsigned source, unsigned channels) {
  return source | (channels & 7 ? OPERAND_RGB_SET : 0u) | (channels & 8 ? OPERAND_ALPHA_SET : 0u) | channels << 16;
}

// The channel that a component of the operand comes from; alpha operands have one component. Not for constants.
unsigned operandLane(std::uint32_t operand, unsigned component);
// The operand that takes these channels of a slot, without modifiers, or 0 when the chip has none.
std::uint32_t operandOfLanes(unsigned source, const std::uint8_t (&lanes)[3]);

// ---- Halves and records --------------------------------------------------------------------------------------------

enum : unsigned { RGB_HALF = 0, ALPHA_HALF = 1 };

inline bool writesNothing(const DependHalf& half) { return !half.writeMask && !half.outputMask; }
inline bool isLive(const DependHalf& half) { return !writesNothing(half) || half.flags & DEPEND_KEEP; }
// Channels of the half's result that are used; depth is the alpha channel.
inline unsigned resultChannels(const DependHalf& half) {
  return ((half.writeMask | half.outputMask) & 15u) | (half.outputMask & 16 ? 8u : 0u);
}
// One half's result comes from the other one, or the other one's arguments belong to it: neither can go alone.
bool halvesAreTied(const DependRecord& record);
// A plain multiply-add of A by one with nothing added.
bool isMove(const DependHalf& half);

// Channels of slot `i` (0 to 2 of the RGB set, 3 to 5 of the alpha set) that the record reads.
inline unsigned slotReads(const DependRecord& record, unsigned i) {
  const auto of = [i](const DependHalf& h) { return i < 3 ? h.rgbSetReads[i] : h.alphaSetReads[i - 3]; };
  return static_cast<unsigned>(of(record.half[0]) | of(record.half[1]));
}
// The same for the presubtract unit, which reaches slots 0 and 1 of a set.
inline unsigned presubSlotReads(const DependRecord& record, unsigned i) {
  const auto of = [i](const DependHalf& h) {
    return i < 2 ? h.presubRgbReads[i] : i == 3 || i == 4 ? h.presubAlphaReads[i - 3] : 0;
  };
  return static_cast<unsigned>(of(record.half[0]) | of(record.half[1]));
}

// A record as the instruction says it, not yet canonical.
DependRecord dependRecordOf(const NeutralInstruction& instruction);
// The way back; false when the chip has no code for something in it.
bool instructionOf(const DependRecord& record, NeutralInstruction& instruction);
void refreshDepend(DependRecord& record);
void clearHalf(DependHalf& half);
void releaseUnreadSlots(DependRecord& record);
// Components of an operand that the half's result depends on, when `wanted` are the channels wanted of that result.
unsigned componentsUsed(const DependHalf& half, unsigned index, unsigned wanted);
// Puts the register into a slot where these channels of it can be read. -1: there is no room.
int claimSlot(DependRecord& record, std::uint16_t reg, unsigned channels);

extern "C" {
void tavikPSOptUpdateInputs(DependRecord* record);
void tavikPSOptCanonDepend(DependRecord* record);
// `set` 0 is RGB. 0: refused, since something reads the slots by their place.
int tavikPSOptSwapSources(DependRecord* record, unsigned set, unsigned i, unsigned j);
int tavikPSOptSortInputs(DependRecord* record, unsigned set);

// ---- Questions; 1 is yes -------------------------------------------------------------------------------------------

int WritesSingleChannel(unsigned mask);
// Some half writes the register in one of the channels, all of them, its alpha channel from the alpha half.
int WritesRegister(const DependRecord* record, std::uint16_t reg, unsigned channels);
int WritesChannels(const DependRecord* record, unsigned channels, std::uint16_t reg);
int WritesRegAlpha(const DependRecord* record, std::uint16_t reg);
// Some half reads the register in one of the channels; and in others besides; and not exactly in these.
int UsesRegister(const DependRecord* record, std::uint16_t reg, unsigned channels);
int UsesChannels(const DependRecord* record, unsigned channels, std::uint16_t reg);
int UsesRegAlpha(const DependRecord* record, std::uint16_t reg);
int UsesRegisterSuperset(const DependRecord* record, std::uint16_t reg, unsigned channels);
int MixedChannels(const DependRecord* record, unsigned channels, std::uint16_t reg);
// The first slot of the alpha set that holds nothing, or -1.
int GetFreeAlphaAddress(const DependRecord* record);
int AlphaAddressAvailable(const DependRecord* record);
// The half's presubtract unit has nothing to do yet.
int PresubtractAvailable(const DependRecord* record, unsigned half);
// The program itself says that the constant is 2 in all of these channels.
int IsConstantTwo(const KnownConstants* constants, std::uint16_t reg, unsigned channels);
// The half of record `last` cannot go up to record `first`: one that it would pass reads or writes its result, or
// writes what it reads.
int InputsClobberedInRange(const DependGraph* graph, std::uint32_t first, std::uint32_t last, unsigned half);

// ---- Changes; 0: nothing has changed -------------------------------------------------------------------------------

// Moves a half that nothing is tied to, from one pair to another whose same half is free.
int MergeCoissue(DependRecord* into, DependRecord* from, unsigned half);
// Operands that read these channels of the register read others of it, through a free slot of the alpha set. All of
// them do, or none.
int ReplaceOperand(DependRecord* record, unsigned oldChannels, unsigned newChannels, int alphaSlot, std::uint16_t reg);
// Where the half reads these channels of the old register, it reads what a move into them has read: `newOperand` of the
// new one.
int ReplaceRegister(DependRecord* record, std::uint16_t oldRegister, std::uint16_t newRegister, unsigned half,
                    std::uint32_t newOperand, unsigned oldChannels);
// Operands that read 2a - 1 in `expansion` read the half's presubtract unit, which makes it of a itself, in `source`.
int SetPresubtractScaleBias(DependRecord* record, std::uint16_t expansion, std::uint16_t source, unsigned half,
                            unsigned channels);
}
