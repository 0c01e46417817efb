// Cache of a context's fixed-function vertex programs, keyed by the state that they were generated for.
#pragma once

#include "client/context/shaders/ffx_state.h"
#include "client/context/shaders/ffx_vertex_state.h"

struct FfxConstantMap;
struct FfxProgram;
struct PvsOptimizerRecord;

struct FfxCacheEntry {
  FfxVertexState state;
  std::uint32_t serial;
  std::uint32_t positionInstruction;   // last instruction that writes the position
  std::uint32_t lastInputInstruction;  // last instruction that reads an input
  std::uint32_t vertexInputs;
  std::uint32_t outputWord;  // number of outputs
  std::uint32_t temporaries;
  std::uint32_t constantCount;
  float* constants;  // null: no constants, or `onlyMvp`
  FfxConstantMap* constantMap;
  FfxProgram* program;
  bool onlyMvp;  // the one constant is the model-view-projection matrix
  bool tooLong;  // exceeds the vertex engine: never loaded for fixed-function vertices
};

extern "C" {
FfxCacheEntry* __ZOXTCLFFXFindCachedProgram(ContextRecord* ctx, const FfxVertexState* state);  // null: not cached
// Takes ownership of program and map. Null: out of memory; both have been freed.
FfxCacheEntry* __ZOXTCLFFXAddCachedProgram(ContextRecord* ctx, const FfxVertexState* state, FfxProgram* program,
                                           std::uint32_t vertexInputs, std::uint32_t outputWord,
                                           std::uint32_t constantCount, FfxConstantMap* constantMap, int tooLong);
void __ZOXTCLFFXFreeHashTable(ContextRecord* ctx);
// Optimises the program. 0: it is unchanged.
int __ZOXTCLFFXPostOptimizeProgram(ContextRecord* ctx, FfxCacheEntry* entry, PvsOptimizerRecord* optimizer,
                                   int instructionSize);
}
