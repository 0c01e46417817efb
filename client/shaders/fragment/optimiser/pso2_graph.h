// Graph of the second optimiser. An instruction computes up to three colour channels, or one scalar; the scheduler
// decides which half of which pair executes it.
#pragma once

#include <algorithm>
#include <bit>
#include <vector>

#include "client/shaders/fragment/optimiser/pso2.h"
#include "client/shaders/fragment/optimiser/psopt.h"

enum PSO2Opcode : std::uint16_t {
  PSO2_COLLECTOR = 0x0011,  // reads the program's outputs; the last one is the root of the graph
  PSO2_GATHER = 0x0012,     // combines channels of several sources into a vector
  PSO2_DP3 = 0x1101,
  PSO2_DP4 = 0x1102,
  PSO2_D2A = 0x1103,
  PSO2_EX2 = 0x120A,
  PSO2_LN2 = 0x120B,
  PSO2_RCP = 0x120C,
  PSO2_RSQ = 0x120D,
  PSO2_DP = 0x120E,        // the dot product that the pair's other half computes
  PSO2_DP4_HALF = 0x120F,  // same for DP4; its own first two operands are the fourth factors
  PSO2_MAD = 0x1400,
  PSO2_MIN = 0x1404,
  PSO2_MAX = 0x1405,
  PSO2_CND = 0x1406,
  PSO2_CMP = 0x1407,
  PSO2_FRC = 0x1408,
  PSO2_TEX = 0x2014,
  PSO2_TXP = 0x2015,
  PSO2_KIL = 0x2016,
  PSO2_TXB = 0x2017,
  PSO2_SET = 0x4018,  // inputs
  PSO2_COLOUR = 0x4019,
};
constexpr bool isPso2Alu(const PSO2Instruction& i) { return i.opcode & 0x1000; }
constexpr bool isPso2Texture(const PSO2Instruction& i) { return i.opcode & 0x2000; }
constexpr bool isPso2Input(const PSO2Instruction& i) { return i.opcode & 0x4000; }
constexpr bool isPso2AlphaOnly(const PSO2Instruction& i) { return (i.opcode & 0x1200) == 0x1200; }
constexpr bool isPso2RgbOnly(const PSO2Instruction& i) { return (i.opcode & 0x1100) == 0x1100; }

// ---- Selects -------------------------------------------------------------------------------------------------------

// Bits 0-3: source slot, one bit each; 8-11: channels; 12-15: their order (PSO2Arrangement); 16: reads the presubtract
// result; 20-23: constant that needs no slot.
enum PSO2Arrangement : std::uint32_t { PSO2_XYZ = 0, PSO2_YZX = 1, PSO2_ZXY = 2, PSO2_WZY = 3, PSO2_REPLICATE = 4 };
inline constexpr std::uint32_t pso2Presub = 1u << 16;
inline constexpr std::uint32_t pso2Zero = 1u << 20, pso2One = 2u << 20, pso2Half = 3u << 20;

constexpr std::uint32_t pso2Read(std::uint32_t channels, std::uint32_t arrangement) {
  return channels << 8 | arrangement << 12;
}
constexpr std::uint32_t pso2Replicate(unsigned channel) { return pso2Read(1u << channel, PSO2_REPLICATE); }
constexpr int pso2SlotOf(std::uint32_t select) { return select & 15 ? std::countr_zero(select) : -1; }
constexpr std::uint32_t pso2ChannelsOf(std::uint32_t select) { return select >> 8 & 15; }
constexpr std::uint32_t pso2ArrangementOf(std::uint32_t select) { return select >> 12 & 15; }
constexpr bool isPso2Presub(std::uint32_t select) { return select & pso2Presub; }
constexpr bool isPso2Constant(std::uint32_t select) { return select >> 20 & 15; }
inline constexpr std::uint32_t pso2ReadMask = 0xFF00;
// The source's channels that are read for these channels of the result.
std::uint32_t pso2ChannelsFor(std::uint32_t select, std::uint32_t wanted);
// Reduces `select` to the channels that the result needs. False: none is left.
bool pso2Narrow(std::uint32_t& select, std::uint32_t wanted);

// ---- Instructions --------------------------------------------------------------------------------------------------

inline constexpr std::uint8_t pso2RgbPresub = 0x40, pso2AlphaPresub = 0x80;  // in `flags`
inline constexpr std::uint8_t pso2Clamp = 8;                                 // in `writeControl`
inline constexpr std::uint8_t pso2Depth = 0x80;                              // in `outputs`
inline constexpr std::uint8_t pso2Packed = 0x40;                             // in `target`

enum PSO2Mark : std::uint32_t { PSO2_WALKED = 1, PSO2_WALKED_TOO = 2, PSO2_SCHEDULED = 4, PSO2_NO_SLOT = 8 };

constexpr bool pso2Has(const PSO2Instruction& i, unsigned slot) { return i.flags >> slot & 1; }
constexpr unsigned pso2PresubOf(const PSO2Instruction& i) { return i.flags >> 4 & 3; }
// The slot that an operand reads; -1: none.
constexpr int PSO2ISrcInput(const PSO2Instruction* i, unsigned select) { return pso2SlotOf(i->select[select]); }
// In this order: does a presubtract operation read slot 1 besides slot 0? Does the instruction read a presubtract
// result? Does this operand? Is the slot an input of the presubtract unit?
constexpr bool PSO2ISrcpNeedsExtraInput(unsigned operation) {
  return presubReadsB(static_cast<std::uint8_t>(operation));
}
constexpr bool PSO2ISrcp(const PSO2Instruction* i) { return i->flags & (pso2RgbPresub | pso2AlphaPresub); }
constexpr bool PSO2ISrcpOperand(const PSO2Instruction* i, unsigned select) { return isPso2Presub(i->select[select]); }
constexpr bool PSO2ISrcpSrcinput(const PSO2Instruction* i, unsigned slot) {
  return PSO2ISrcp(i) && (slot == 0 || (slot == 1 && PSO2ISrcpNeedsExtraInput(pso2PresubOf(*i))));
}
constexpr bool PSO2IIsALUOutputInstruction(const PSO2Instruction* i) { return i->outputs; }
constexpr bool PSO2IOutputModifiers(const PSO2Instruction* i) { return i->writeControl & 15; }  // scale or clamp
constexpr std::uint8_t pso2WriteMask(const PSO2Instruction& i) { return i.writeControl >> 4; }
constexpr void pso2SetWriteMask(PSO2Instruction& i, unsigned mask) {
  i.writeControl = static_cast<std::uint8_t>((i.writeControl & 15) | mask << 4);
}
constexpr std::uint8_t pso2Channels(const PSO2Instruction& i) { return i.target >> 2 & 15; }  // of `reg`
// Channels of the result that are written to a register or an output; depth is the alpha channel.
constexpr unsigned pso2ResultChannels(const PSO2Instruction& i) {
  return pso2WriteMask(i) | (i.outputs & 15u) | (i.outputs & pso2Depth ? 8u : 0u);
}
void pso2SetSource(PSO2Instruction& i, unsigned slot, PSO2Instruction* producer);
void pso2SetConstant(PSO2Instruction& i, unsigned slot, std::uint16_t constant);
void pso2ClearSlot(PSO2Instruction& i, unsigned slot);
// Turns the instruction into a move from its first slot.
void pso2MakeMove(PSO2Instruction& i, std::uint32_t read);

extern "C" {
// ---- Graph; they return 0 or null after an error, and store it -----------------------------------------------------

int PSO2InitialiseContext(PSO2Context* context, std::byte* workArea, std::size_t length, std::uint32_t capacity);
std::uint32_t PSO2Error(PSO2Context* context, std::uint32_t code);
PSO2Instruction* PSO2GetNewInstruction(PSO2Context* context);
// Asserts that no operand reads an empty slot. `level`: 1 after connecting, 2 after scheduling, 3 during export.
void PSO2InstructionDebug(const PSO2Instruction* instruction, int level);
PSO2Instruction* PSO2RegisterLookup(PSO2Context* context, std::uint16_t reg, unsigned channel);
int PSO2RegisterUpdate(PSO2Context* context, PSO2Instruction* instruction, std::uint16_t reg, unsigned channels);
// Connects the first `count` operands to the instructions that have written their registers. `wanted`: channels of the
// result for which each operand is needed.
int PSO2LookupSources(PSO2Context* context, PSO2Instruction* instruction, const std::uint16_t (&rgb)[3],
                      const std::uint16_t (&alpha)[3], unsigned count, const std::uint8_t (&wanted)[3],
                      std::uint8_t rgbPresub, std::uint8_t alphaPresub);
// Clears the marks of all instructions.
void PSO2ClearWalkedMarkers(PSO2Context* context, std::uint32_t marks);
int PSO2AddSuccessor(PSO2Context* context, PSO2Instruction* instruction, PSO2Instruction* reader);
int PSO2CreateSuccessorList(PSO2Context* context);
int PSO2CalculateChainLength(PSO2Context* context);

// ---- Operands ------------------------------------------------------------------------------------------------------

int PSO2IAllocateSources(const PSO2Instruction* first, const PSO2Instruction* second, std::uint16_t rgbPorts[3],
                         std::uint16_t alphaPorts[3]);
int PSO2IMeetsDependencies(const PSO2Instruction* rgb, const PSO2Instruction* alpha);
int PSO2IScalarDestination(const PSO2Instruction* instruction);
int PSO2IScalarOperation(const PSO2Instruction* instruction);
int PSO2IMOVInput(const PSO2Instruction* instruction);
int PSO2IOutputShifts(const PSO2Instruction* instruction);
std::uint32_t PSO2IShiftsToOMOD(int shifts);
// If a constant operand is a power of two, returns its sign and sets `shift` to the exponent; otherwise returns 0.
int PSO2IConstantShifts(const PSO2Context* context, const PSO2Instruction* instruction, unsigned select, int* shift);
// First operand that has this constant value in all channels that it reads; -1: none.
int PSO2IFindConstantValue(const PSO2Context* context, const PSO2Instruction* instruction, float value);
// Does a constant without a slot have a modifier?
int PSO2IInputModifiers(const PSO2Instruction* instruction);
// Length of the longest dependency chain that ends with the slot's source.
int PSO2IChainLength(const PSO2Instruction* instruction, unsigned slot);
int PSO2ISuccessorCount(const PSO2Instruction* instruction);
int PSO2IUsedOnce(const PSO2Instruction* instruction);

// Swaps two slots and updates the operands that read them, but not the presubtract unit.
void PSO2ISrcSwap(PSO2Instruction* instruction, unsigned a, unsigned b);
// Makes operands that read slot `from` read slot `to`, and clears `from`.
void PSO2ISelRemap(PSO2Instruction* instruction, unsigned from, unsigned to);
// First slot that nothing reads; -1: none.
int PSO2IFindFreeSrcInput(const PSO2Instruction* instruction);
// Clears an operand, and its slot if nothing else reads it. Returns 0.
int PSO2IClearSelInput(PSO2Instruction* instruction, unsigned select);
// Copies an operand to another instruction, and its source to a free slot. 0: no slot is free, and nothing has changed.
int PSO2ICopySelInput(const PSO2Instruction* from, unsigned fromSelect, PSO2Instruction* to, unsigned toSelect);

// ---- Steps ---------------------------------------------------------------------------------------------------------

int PSO2ImportProgram(PSO2Context* context);
int PSO2TemplateTransformOptimiser(PSO2Context* context);
int PSO2Schedule(PSO2Context* context);
int tavikExportProgram(PSO2Context* context, NeutralInstruction* output);
}

// All instructions that the root depends on, producers first. Only these have the mark afterwards. `marker`: 0 or 1,
// for one of two marks; false: any other.
bool pso2InOrder(PSO2Context* context, unsigned marker, std::vector<PSO2Instruction*>& order);

// Visit all instructions in that order, or in reverse, until visit(context, instruction) returns 0; then they return 0.
template <class Visit>
int PSO2DAGWalkPost(PSO2Context* context, Visit visit, unsigned marker) {
  std::vector<PSO2Instruction*> order;
  if (!pso2InOrder(context, marker, order)) return 0;
  return std::all_of(order.begin(), order.end(), [&](PSO2Instruction* i) { return visit(context, i); });
}
template <class Visit>
int PSO2DAGWalkPre(PSO2Context* context, Visit visit, unsigned marker) {
  std::vector<PSO2Instruction*> order;
  if (!pso2InOrder(context, marker, order)) return 0;
  return std::all_of(order.rbegin(), order.rend(), [&](PSO2Instruction* i) { return visit(context, i); });
}
