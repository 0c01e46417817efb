// The programs that a context has generated, by the state that they are for.
#pragma once

#include "client/context/shaders/ffx_state.h"
#include "client/context/shaders/ffx_vertex_state.h"

struct FfxConstantMap;
struct FfxProgram;
struct PvsOptimizerRecord;

struct FfxCacheEntry {
  FfxVertexState state;
  std::uint32_t serial;
  std::uint32_t positionInstruction;   // the last one that writes the position
  std::uint32_t lastInputInstruction;  // the last one that reads an input
  std::uint32_t vertexInputs;
  std::uint32_t outputWord;  // outputs of the program
  std::uint32_t temporaries;
  std::uint32_t constantCount;
  float* constants;  // null: none, or only the matrix below
  FfxConstantMap* constantMap;
  FfxProgram* program;
  bool onlyMvp;  // the one constant is the model-view-projection matrix
  bool tooLong;  // never loaded for fixed-function vertices
};

extern "C" {
FfxCacheEntry* __ZOXTCLFFXFindCachedProgram(ContextRecord* ctx, const FfxVertexState* state);  // null: not there
// Takes over program and map.
FfxCacheEntry* __ZOXTCLFFXAddCachedProgram(ContextRecord* ctx, const FfxVertexState* state, FfxProgram* program,
                                           std::uint32_t vertexInputs, std::uint32_t outputWord,
                                           std::uint32_t constantCount, FfxConstantMap* constantMap, int tooLong);
void __ZOXTCLFFXFreeHashTable(ContextRecord* ctx);
// Makes the program shorter. 0: it stays as it is.
int __ZOXTCLFFXPostOptimizeProgram(ContextRecord* ctx, FfxCacheEntry* entry, PvsOptimizerRecord* optimizer,
                                   int instructionSize);
}
