// Fixed-function vertex programs and vertex shaders.
#pragma once

#include "client/context/shaders/ffx_state.h"
#include "client/context/shaders/varying_sets.h"
#include "client/context/shaders/vertex_outputs.h"

struct ContextRecord;
struct ILVertexProgram;
struct PvsOptimizerRecord;
struct VertexShaderObject;
struct VertexShaderState;

struct VertexProgramState {
  FfxState ffx;
  std::int8_t fixedFogSet = -1;  // texture set that takes the distance to fixed-function fragments; -1: vertices do fog

  VertexShaderState* shaders;            // names, symbols and what is being defined
  VertexShaderObject* current;           // the vertex program or shader in effect
  ILVertexProgram* currentIl;            // the program last activated on the chip
  PvsOptimizerRecord* optimizer;         // null: programs are loaded as they are
  bool ilSuspended;                      // programs of the shader language are not activated
  bool normalNeeded;                     // by the chip's own drawing, whatever GL asks for
  VertexOutputs outputs;                 // of the program or shader in effect
  const std::uint8_t* texCoordsWritten;  // by the shader in effect: components of each set; null: all there are
  std::int8_t fogSet, positionSet;       // texture sets in which the fragment program in use takes the two
};

// What the fragment stage in effect wants besides colours and texture coordinates.
VaryingRouting varyingRouting(const ContextRecord* ctx);

extern "C" {
int __glEarlyInitVertexShaderState(ContextRecord* ctx);  // 0: out of memory
void __glFreeVertexShaderState(ContextRecord* ctx);
void __glShareVertexShaders(ContextRecord* ctx, ContextRecord* other);
void __glShareVertexPrograms(ContextRecord* ctx, ContextRecord* other);
}
