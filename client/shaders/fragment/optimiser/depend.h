// Queries and changes of dependency records, for the optimiser's passes. Code that changes the record of an ALU pair
// directly must call tavikPSOptUpdateInputs and tavikPSOptCanonDepend afterwards, or refreshDepend for both.
#pragma once

#include <cstdint>

#include "client/shaders/fragment/optimiser/psopt.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

// Bits 0-1 source, 8-9 register sets, 16-20 channels, 24-25 rotation, 28-29 modifiers.
enum DependOperand : std::uint32_t {
  OPERAND_SOURCE = 3,
  OPERAND_PRESUB = 3,  // value of OPERAND_SOURCE: the presubtract result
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
// Does the operand read one of the three source slots?
constexpr bool isRegisterOperand(std::uint32_t o) { return !isConstantOperand(o) && !isPresub(o); }
constexpr std::uint32_t operandOf(unsigned source, unsigned channels) {
  return source | (channels & 7 ? OPERAND_RGB_SET : 0u) | (channels & 8 ? OPERAND_ALPHA_SET : 0u) | channels << 16;
}

// Source channel for a component of the operand; alpha operands have one component. Not for constants.
unsigned operandLane(std::uint32_t operand, unsigned component);
// Operand for a swizzle of a source slot, without modifiers. 0: the chip does not support it.
std::uint32_t operandOfLanes(unsigned source, const std::uint8_t (&lanes)[3]);

// ---- Halves and records --------------------------------------------------------------------------------------------

enum : unsigned { RGB_HALF = 0, ALPHA_HALF = 1 };

inline bool writesNothing(const DependHalf& half) { return !half.writeMask && !half.outputMask; }
inline bool isLive(const DependHalf& half) { return !writesNothing(half) || half.flags & DEPEND_KEEP; }
// Channels of the half's result that are used; depth is the alpha channel.
inline unsigned resultChannels(const DependHalf& half) {
  return ((half.writeMask | half.outputMask) & 15u) | (half.outputMask & 16 ? 8u : 0u);
}
// Does one half use the result or the arguments of the other one? Then they cannot be separated.
bool halvesAreTied(const DependRecord& record);
// Is it A * 1 + 0?
bool isMove(const DependHalf& half);

// Channels of slot `i` (0 to 2 of the RGB set, 3 to 5 of the alpha set) that the record reads.
inline unsigned slotReads(const DependRecord& record, unsigned i) {
  const auto of = [i](const DependHalf& h) { return i < 3 ? h.rgbSetReads[i] : h.alphaSetReads[i - 3]; };
  return static_cast<unsigned>(of(record.half[0]) | of(record.half[1]));
}
// Same for the presubtract unit, which reads slots 0 and 1 of a set.
inline unsigned presubSlotReads(const DependRecord& record, unsigned i) {
  const auto of = [i](const DependHalf& h) {
    return i < 2 ? h.presubRgbReads[i] : i == 3 || i == 4 ? h.presubAlphaReads[i - 3] : 0;
  };
  return static_cast<unsigned>(of(record.half[0]) | of(record.half[1]));
}

// Converts an instruction to a record, which is not yet canonical.
DependRecord dependRecordOf(const NeutralInstruction& instruction);
// Converts a record to an instruction. False: the chip has no code for some part of it.
bool instructionOf(const DependRecord& record, NeutralInstruction& instruction);
void refreshDepend(DependRecord& record);
void clearHalf(DependHalf& half);
void releaseUnreadSlots(DependRecord& record);
// Components of an operand on which the channels `wanted` of the half's result depend.
unsigned componentsUsed(const DependHalf& half, unsigned index, unsigned wanted);
// Returns a slot from which these channels of the register can be read, and puts it there if necessary. -1: none is
// free.
int claimSlot(DependRecord& record, std::uint16_t reg, unsigned channels);

extern "C" {
void tavikPSOptUpdateInputs(DependRecord* record);
void tavikPSOptCanonDepend(DependRecord* record);
// `set`: 0 RGB, 1 alpha. They return 0 if nothing was swapped; slots stay if the presubtract unit or an operand of both
// sets reads them.
int tavikPSOptSwapSources(DependRecord* record, unsigned set, unsigned i, unsigned j);
int tavikPSOptSortInputs(DependRecord* record, unsigned set);

// ---- Queries; 1 is yes ---------------------------------------------------------------------------------------------

int WritesSingleChannel(unsigned mask);
// Does the record write any of the channels of the register? All of them? Its alpha channel?
int WritesRegister(const DependRecord* record, std::uint16_t reg, unsigned channels);
int WritesChannels(const DependRecord* record, unsigned channels, std::uint16_t reg);
int WritesRegAlpha(const DependRecord* record, std::uint16_t reg);
// Does the record read any of the channels of the register? UsesRegisterSuperset: together with others? MixedChannels:
// other than exactly these?
int UsesRegister(const DependRecord* record, std::uint16_t reg, unsigned channels);
int UsesChannels(const DependRecord* record, unsigned channels, std::uint16_t reg);
int UsesRegAlpha(const DependRecord* record, std::uint16_t reg);
int UsesRegisterSuperset(const DependRecord* record, std::uint16_t reg, unsigned channels);
int MixedChannels(const DependRecord* record, unsigned channels, std::uint16_t reg);
// First free slot of the alpha set; -1: none.
int GetFreeAlphaAddress(const DependRecord* record);
int AlphaAddressAvailable(const DependRecord* record);
// Is the half's presubtract unit unused?
int PresubtractAvailable(const DependRecord* record, unsigned half);
// Is it a constant that the program defines as 2 in all of these channels?
int IsConstantTwo(const KnownConstants* constants, std::uint16_t reg, unsigned channels);
// 1: the half of record `last` must not be moved up to record `first`, because it reads a presubtract result, or
// because a record that it would pass accesses its result or writes one of its inputs.
int InputsClobberedInRange(const DependGraph* graph, std::uint32_t first, std::uint32_t last, unsigned half);

// ---- Changes; 0: nothing has changed -------------------------------------------------------------------------------

// Moves a half to another pair, whose same half must be unused. The halves of `from` must not be tied.
int MergeCoissue(DependRecord* into, DependRecord* from, unsigned half);
// Makes all operands that read `oldChannels` of the register read `newChannels` instead, through a free slot of the
// alpha set. If one of them cannot, nothing changes.
int ReplaceOperand(DependRecord* record, unsigned oldChannels, unsigned newChannels, int alphaSlot, std::uint16_t reg);
// Copy propagation: where the half reads `oldChannels` of a register that was written by a move, it reads the source of
// the move instead, `newOperand` of `newRegister`.
int ReplaceRegister(DependRecord* record, std::uint16_t oldRegister, std::uint16_t newRegister, unsigned half,
                    std::uint32_t newOperand, unsigned oldChannels);
// Register `expansion` contains 2a - 1, with a in register `source`. Makes operands that read it use the half's
// presubtract unit, which computes it from a.
int SetPresubtractScaleBias(DependRecord* record, std::uint16_t expansion, std::uint16_t source, unsigned half,
                            unsigned channels);
}
