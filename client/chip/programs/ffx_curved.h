// Tessellation of PN triangles by the vertex engine. A vertex consists of the three corners of its patch and the number
// of a sample. A prologue before the program computes the attributes that the program reads from them.
#pragma once

#include "client/context/vertex/curved_grid.h"
#include "client/core/forward.h"
#include "client/shaders/vertex/pvs_instruction.h"

struct FfxCacheEntry;

struct HosShaderControl {
  bool valid;                // prologue and program fit into the engine
  std::uint32_t key;         // of the tessellation that this was made for
  std::uint32_t stride;      // weight vectors per sample
  std::uint32_t inputCount;  // inputs of a vertex: three corners and the sample
  std::uint32_t prologueLength, prologueConstants, constantBase;
  std::uint32_t combinedCount, combinedConstants, combinedTemporaries;
  PvsInstruction* code;  // prologue and program
  const float* samples;  // the number to send for each sample; one of the tables below
  float* sampleTables[3 * curvedLevels];

  // Set by the caller: the program that needs a prologue.
  const PvsInstruction* program;
  std::uint32_t programCount, programConstants, programTemporaries;
  std::uint32_t positionInstruction, lastInputInstruction;
  std::uint32_t positionStream, normalStream, streamCount;

  void (*release)(void* block);
};

// Installs the loaders that the program needs: the plain ones, or those for PN triangles.
void ffxChooseLoaders(ContextRecord* ctx, FfxCacheEntry* entry);
void ffxUsePlainLoaders(ContextRecord* ctx);

extern "C" {
void __TavikLoadProgramWithPrePendHosShader(ContextRecord* ctx, FfxCacheEntry* entry);
void __TavikLoadConstantsWithPrePendHosConstants(ContextRecord* ctx, FfxCacheEntry* entry);
}
