// Fixed-function vertex programs and vertex shaders.
#pragma once

struct ILVertexProgram;
struct PvsOptimizerRecord;
struct VertexShaderObject;

struct VertexProgramState {
  VertexShaderObject* current;    // the vertex program or shader in effect
  ILVertexProgram* currentIl;     // the program last activated on the chip
  PvsOptimizerRecord* optimizer;  // null: programs are loaded as they are
};
