// Fixed-function vertex programs and vertex shaders.
#pragma once

struct ContextRecord;
struct ILVertexProgram;
struct PvsOptimizerRecord;
struct VertexShaderObject;

struct VertexProgramState {
  VertexShaderObject* current;    // the vertex program or shader in effect
  ILVertexProgram* currentIl;     // the program last activated on the chip
  PvsOptimizerRecord* optimizer;  // null: programs are loaded as they are
};

extern "C" {
int __glEarlyInitVertexShaderState(ContextRecord* ctx);  // 0: out of memory
void __glFreeVertexShaderState(ContextRecord* ctx);
void __glShareVertexShaders(ContextRecord* ctx, ContextRecord* other);
void __glShareVertexPrograms(ContextRecord* ctx, ContextRecord* other);
}
