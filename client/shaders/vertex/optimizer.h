// The vertex-program optimiser: shorter code, fewer temporaries, scalar operations paired with vector ones.
#pragma once

#include <cstddef>
#include <cstdint>

#include "client/shaders/vertex/pvs_instruction.h"

enum PvsOptFlags : std::uint32_t {
  PVS_OPT_MACRO_MAD = 1u << 1,
  PVS_OPT_DUMP = 1u << 3,  // calls PvsOpt_DumpShader before and after
  PVS_OPT_VERIFY_STEPS = 1u << 4,
  PVS_OPT_VERIFY = 1u << 5,
  PVS_OPT_DUAL_ENCODING = 1u << 6,  // always set in this driver: the code may have dual instructions
  PVS_OPT_SIMPLIFY_EXP = 1u << 7,
  PVS_OPT_NO_SCHEDULING = 1u << 8,
  PVS_OPT_FOLD_EXP_W = 1u << 9,
  PVS_OPT_PAIR = 1u << 10,
  PVS_OPT_PAIR_SINE = 1u << 13,
};

enum PvsOptResult : int {
  PVS_OPT_OK = 0,
  PVS_OPT_EMPTY = 1,
  PVS_OPT_NOTHING_READY = 2,
  PVS_OPT_TEMPORARIES = 3,
  PVS_OPT_BOOKKEEPING = 6,
  PVS_OPT_MEMORY = 7,
  PVS_OPT_THREE_TEMPORARIES = 8,
  PVS_OPT_OVERWRITTEN = 9,
  PVS_OPT_TOO_LONG = 10,
  PVS_OPT_OUTPUT_NUMBER = 11,  // an output register above 14
};

// Filled by the caller before each PvsOptimize. The optimiser's private state follows it.
struct PvsOptimizerRecord {
  std::uint32_t flags;
  const PvsInstruction* input;
  std::uint32_t inputCount;
  PvsInstruction* output;        // may not overlap the input
  std::uint32_t outputCapacity;  // a program can grow: dual operations are split and not always paired again
  std::uint32_t* outputCount;
  PvsInstruction* positionProgram;  // null, or: receives the code that computes the position; outputCapacity long
  std::uint32_t* positionProgramCount;
  std::uint32_t* positionIndex;     // null, or: last output instruction that contributes to the position
  std::uint32_t* inputReadIndex;    // null, or: last output instruction that reads an input
  std::uint32_t* temporariesCount;  // null, or: highest temporary written + 1
};

// `allocate` must return zeroed memory. Null: out of memory.
PvsOptimizerRecord* PvsOptCreate(void* (*allocate)(std::size_t), void (*release)(void*));
// Returns PVS_OPT_OK or the error; the output is then invalid, and the caller keeps its own program.
int PvsOptimize(PvsOptimizerRecord* record);
void PvsOptDestroy(PvsOptimizerRecord* record);
// Does nothing: a place for a breakpoint.
void PvsOpt_DumpShader(const PvsInstruction* program, std::uint32_t count);
