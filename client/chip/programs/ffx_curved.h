// Curved surfaces bring their vertices into being on the vertex engine. A vertex comes as the three corners of its
// patch and the number of a sample; instructions put before the program make of them the attributes that the program
// reads.
#pragma once

#include "client/context/vertex/curved_grid.h"
#include "client/core/forward.h"
#include "client/shaders/vertex/pvs_instruction.h"

struct FfxCacheEntry;

struct HosShaderControl {
  bool valid;                // the programs fit together, and into the engine
  std::uint32_t key;         // of the tessellation that this was made for
  std::uint32_t stride;      // weight vectors of a sample
  std::uint32_t inputCount;  // of a vertex: three corners and the sample
  std::uint32_t prologueLength, prologueConstants, constantBase;
  std::uint32_t combinedCount, combinedConstants, combinedTemporaries;
  PvsInstruction* code;  // prologue and program
  const float* samples;  // for each sample the number to pass, in the table below
  float* sampleTables[3 * curvedLevels];

  // Filled by the caller that wants a prologue: the program that it goes before.
  const PvsInstruction* program;
  std::uint32_t programCount, programConstants, programTemporaries;
  std::uint32_t positionInstruction, lastInputInstruction;
  std::uint32_t positionStream, normalStream, streamCount;

  void (*release)(void* block);
};

// Installs the loaders that the program needs: the plain ones, or those for curved surfaces.
void ffxChooseLoaders(ContextRecord* ctx, FfxCacheEntry* entry);
void ffxUsePlainLoaders(ContextRecord* ctx);

extern "C" {
void __TavikLoadProgramWithPrePendHosShader(ContextRecord* ctx, FfxCacheEntry* entry);
void __TavikLoadConstantsWithPrePendHosConstants(ContextRecord* ctx, FfxCacheEntry* entry);
}
