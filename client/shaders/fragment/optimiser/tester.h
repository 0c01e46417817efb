// Emulates neutral fragment programs on the CPU, in double precision. The optimiser compares its two results with it,
// and tests compare the translator with the IL interpreter.
#pragma once

#include <cstddef>
#include <cstdint>

#include "client/context/shaders/neutral.h"

struct KnownConstants;

struct TesterState {
  float constants[64][4];
  double first[2048][4];   // registers 0 to 2047
  double second[2048][4];  // registers 10000 to 12047
  double output[4][4];
  double kill;  // sum of the coordinates of all kill instructions
  double depth;
  std::uint32_t error;  // set by anything invalid, cleared only by a new run
  std::uint32_t e, f;   // seeds of made-up values
};

struct TesterResult {
  double output[4][4];
};

extern "C" {
// 1: the program ran to its end without an error. `result` is written whenever the end was reached.
int PSO2TesterRunShader(const NeutralInstruction* program, const KnownConstants* constants, float fill,
                        TesterResult* result, void* state, std::size_t stateSize);
int PSO2TesterCompareResults(const TesterResult* reference, const TesterResult* candidate);  // 1: they agree

void PSO2TesterWriteRegister(TesterState* state, std::uint32_t reg, std::uint32_t channel, double value);
double PSO2TesterReadRegister(TesterState* state, std::uint32_t reg, std::uint32_t channel);
int PSO2TesterRunTexture(TesterState* state, const NeutralTexture* instruction);  // 0: ends the run
int PSO2TesterRunALU(TesterState* state, const NeutralAlu* instruction);          // 0: ends the run
}
