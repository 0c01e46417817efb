// Executes vertex-engine instructions on the CPU.
#pragma once

#include <cstdint>
#include <span>

#include "client/shaders/vertex/pvs_instruction.h"

struct PvsVector {
  float v[4];
};

inline constexpr unsigned pvsTemporaries = 32;
inline constexpr unsigned pvsAlternateTemporaries = 20;
inline constexpr unsigned pvsOutputs = 18;

struct PvsRegisters {
  std::span<PvsVector> temporaries;
  std::span<PvsVector> inputs;
  std::span<const PvsVector> constants;
  std::span<PvsVector> outputs;
  PvsVector alternates[pvsAlternateTemporaries];
  PvsVector address;
  std::int32_t loopCounter;
};

// False: invalid operation; no register was written.
bool pvsExecute(const PvsInstruction& instruction, PvsRegisters& registers);
// Runs the program up to its first invalid operation. False: there is one.
bool pvsRun(std::span<const PvsInstruction> program, PvsRegisters& registers);
