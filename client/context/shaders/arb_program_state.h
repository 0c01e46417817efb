// ARB program objects.
#pragma once

#include <array>

#include "client/context/shaders/fragment_program_state.h"

struct FragmentProgramObject;
struct ProgramEntry;
struct ProgramNameTable;

constexpr int maxFragmentEnvParameters = 64, maxVertexEnvParameters = 256;
using ProgramParameter = std::array<float, 4>;

struct ArbProgramState {
  ProgramNameTable* programTable;  // of all contexts that share it; null only while a context is made or freed
  std::uint32_t contextSlot;       // in the table
  ProgramEntry *currentVertex, *currentFragment;  // the bound programs; the context holds a reference on each
  ArbProgramLimits vertexLimits;                  // what vertex programs may use
  ProgramParameter vertexEnvParameters[maxVertexEnvParameters];
  ProgramParameter fragmentEnvParameters[maxFragmentEnvParameters];

  bool programChanged;                             // what the chip has was made from another fragment program
  std::uint32_t fragmentTexCoords, fragmentUnits;  // what the current fragment program reads and samples
  bool fragmentReadsPositionZ;                     // also that of the shading language

  char* errorString;
  std::int32_t errorPosition;
};

extern "C" {
void __glSetupFragmentProgramDerivedState(ContextRecord* ctx);
int __glEarlyInitProgramObjects(ContextRecord* ctx);  // 0: out of memory
void __glInitVertexProgramObjects(ContextRecord* ctx);
void __glInitFragmentProgramObjects(ContextRecord* ctx);
void __glFreeProgramObjects(ContextRecord* ctx);
void __glShareProgramObjects(ContextRecord* ctx, ContextRecord* other);
}
