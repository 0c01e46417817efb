// ARB program objects.
#pragma once

#include "client/core/forward.h"

struct FragmentProgramObject;
struct VertexProgramObject;

struct ArbProgramState {
  VertexProgramObject* currentVertexObject;
  FragmentProgramObject* currentFragmentObject;
  bool vertexWritesSecondaryColor;                 // the vertex program or shader in use does
  std::uint32_t fragmentTexCoords, fragmentUnits;  // what the current fragment program reads and samples
  bool fragmentNeedsFog;

  char* errorString;
  std::int32_t errorPosition;
};

extern "C" {
void __glSetupFragmentProgramDerivedState(ContextRecord* ctx);
void __glEarlyInitProgramObjects(ContextRecord* ctx);
void __glInitVertexProgramObjects(ContextRecord* ctx);
void __glInitFragmentProgramObjects(ContextRecord* ctx);
void __glFreeProgramObjects(ContextRecord* ctx);
}
