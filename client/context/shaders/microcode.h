// Fragment programs in the chip's own words, as the packers write them and the loader sends them.
#pragma once

#include <cstdint>

#include "client/context/shaders/neutral.h"

struct PSOptContext;

// Where the rasteriser puts interpolated values before the program starts.
struct InterpolatorBlock {
  std::uint32_t control;   // 0x4304: bits 0-3 the number of words less 1
  std::uint32_t word[16];  // 0x4330 on

  std::uint32_t count() const { return (control & 15) + 1; }
};

// Tavik and Ferron. The arrays belong to the record's owner.
struct TavikMicrocodeRecord {
  std::uint32_t configuration;  // 0x4600
  std::uint32_t size;           // 0x4604: highest temporary
  std::uint32_t level[4];       // 0x4610 on; the last level is always level 3
  std::uint32_t highAlu;        // 0x46BC: upper bits of the levels' ALU places
  std::uint32_t* texture;       // 0x4620 on; texCount words
  std::uint32_t* rgbAddress;    // 0x46C0 on; these five have aluSlots words
  std::uint32_t* alphaAddress;  // 0x47C0 on
  std::uint32_t* extension;     // 0x4AC0 on; sixth register bits of the Ferron, may be null
  std::uint32_t* rgb;           // 0x48C0 on
  std::uint32_t* alpha;         // 0x49C0 on
  std::uint32_t writesDepth;
};

struct QuiskInstruction {
  std::uint32_t word[6];
};

struct QuiskMicrocodeRecord {
  std::uint32_t configuration;
  std::uint32_t size;    // highest temporary
  std::uint32_t stack;   // bit 31: the program needs one
  std::uint32_t range;   // first and last instruction of the main road, bits 0-8 and 16-24
  std::uint32_t loaded;  // the same of everything that is in the array
  QuiskInstruction* code;
  std::uint32_t writesDepth;
};

// What the packers and the optimiser answer when they cannot.
enum PSOptError : std::uint32_t {
  PSOPT_NO_MEMORY = 0x80000001,
  PSOPT_NOTHING_LEFT = 0x80000004,
  PSOPT_BAD_ARGUMENT = 0x80000005,
  PSOPT_BAD_PROGRAM = 0x80000006,
  PSOPT_INDIRECTIONS = 0x80000011,
  PSOPT_TEMPORARIES = 0x80000012,
  PSOPT_CONSTANTS = 0x80000013,
  PSOPT_INPUTS = 0x80000014,
  PSOPT_TEXTURE_INSTRUCTIONS = 0x80000015,
  PSOPT_ALU_INSTRUCTIONS = 0x80000016,
  PSOPT_FLOW = 0x80000017,
  PSOPT_INSTRUCTIONS = 0x80000018,
};

// What a generation runs, in the order in which the packers test it. Registers by highest number.
struct ProgramLimits {
  std::uint16_t indirections, inputs, texInstructions, aluSlots, flow;
  std::uint16_t instructions;  // texture, ALU and flow control together
  std::uint16_t maxTemp, maxConst;
};
inline constexpr std::uint16_t unlimited = 0xFFFF;
inline constexpr ProgramLimits tavikLimits = {4, 16, 32, 64, 0, unlimited, 31, 31};
inline constexpr ProgramLimits ferronLimits = {4, 16, 512, 512, 0, unlimited, 63, 63};
inline constexpr ProgramLimits quiskLimits = {unlimited, 16, unlimited, unlimited, unlimited, 512, 127, 255};
// The first limit that a program with valid statistics breaks, or 0.
std::uint32_t brokenLimit(const NeutralHeader& program, const ProgramLimits& limits);

extern "C" {
// These three answer 0 or the limit that the program breaks, and then write nothing. The caller provides the arrays for
// the program's statistics.
std::uint32_t tavikPSOptTavikPacker(NeutralInstruction* program, InterpolatorBlock* inputs, TavikMicrocodeRecord* code);
std::uint32_t tavikPSOptFerronPacker(NeutralInstruction* program, InterpolatorBlock* inputs,
                                     TavikMicrocodeRecord* code);
std::uint32_t tavikPSOptQuiskPacker(NeutralInstruction* program, InterpolatorBlock* inputs, QuiskMicrocodeRecord* code);
void tavikPSOptUpdateShaderMarkup(NeutralInstruction* program, std::uint32_t level);
// The way back, from Tavik words. *program null: made with the context's allocator.
std::uint32_t tavikPSOptUnpacker(const InterpolatorBlock* inputs, const TavikMicrocodeRecord* code,
                                 NeutralInstruction** program, PSOptContext* context);
}

// Writes the routing words of the program's input assignments. Returns the instruction after them.
const NeutralInstruction* writeInterpolators(const NeutralInstruction* program, InterpolatorBlock* inputs,
                                             std::uint32_t (*word)(const NeutralInput& input));
