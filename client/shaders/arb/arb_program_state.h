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
int __glEarlyInitProgramObjects(ContextRecord* ctx);  // 0: out of memory
void __glInitVertexProgramObjects(ContextRecord* ctx);
void __glInitFragmentProgramObjects(ContextRecord* ctx);
void __glFreeProgramObjects(ContextRecord* ctx);
void __glShareProgramObjects(ContextRecord* ctx, ContextRecord* other);
}
