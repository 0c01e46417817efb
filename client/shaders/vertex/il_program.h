// A vertex program in IL with its constants and inputs, ready to be compiled for the chip. Created by the
// fixed-function generator, the vertex shader objects and the ARB programs. A zeroed record is a valid empty program.
#pragma once

#include <cstdint>

#include "client/context/shaders/tokens.h"

struct CompiledVertexProgram;

// Source of an input register. The interpreter's bindings use the same numbers.
enum ILInputKind : std::uint32_t {
  IL_INPUT_NONE = 0,
  IL_INPUT_POSITION = 1,
  IL_INPUT_NORMAL = 2,
  IL_INPUT_COLOR = 3,
  IL_INPUT_SECONDARY = 4,
  IL_INPUT_FOG = 5,
  IL_INPUT_WEIGHTS = 6,
  IL_INPUT_TEXCOORD = 7,  // + set, 16 of them
  IL_INPUT_GENERIC = 23,  // + attribute, 32 of them
};

struct ILVertexProgram {
  std::uint8_t compiled;  // there is code for the chip
  std::uint8_t failed;    // the chip cannot run it; stays set until the code that owns the program clears it
  std::uint8_t spare;
  std::uint8_t withoutPointSize, withoutBackColors;  // the program may write them, but they are not used
  std::uint8_t softPoints;                           // point sizes grow by a pixel, for soft edges (coverage.h)
  ILTokenStream stream;
  CompiledVertexProgram* compiledProgram;  // released with __TavikReleaseILVS
  std::uint32_t constants[256][4];
  std::uint32_t constantUsage[8];  // bit n % 32 of word n / 32: constant n is loaded
  std::uint32_t constantCount;
  const struct VaryingSets* varyings;  // of a linked program; null: see VsTranslateHeader
  std::uint32_t inputCount;
  std::uint32_t inputKinds[32];  // ILInputKind by input register
};

extern "C" {
// Compiles the program for the chip. Returns VS_OK or the error, also if memory runs out; there is no code then.
int __TavikCompileILVS(ContextRecord* context, ILVertexProgram* program);
// Frees the compiled code; the tokens stay.
void __TavikReleaseILVS(ContextRecord* context, ILVertexProgram* program);

// Makes the program current in the vertex engine. 1: there is no code for the chip; if it does not compile, the context
// falls back to software transform.
int __TavikActivateILVS(ContextRecord* context, ILVertexProgram* program, std::uint32_t vertexInputs);
int __TavikLoadILVS(ContextRecord* context, ILVertexProgram* program);
int __TavikLoadILVSCode(ContextRecord* context, ILVertexProgram* program);
int __TavikLoadILVSConstants(ContextRecord* context, ILVertexProgram* program);
void __TavikLoadVSProgram(ContextRecord* context, ILVertexProgram* program);
void __TavikWriteILVSConstants(ContextRecord* context, ILVertexProgram* program);
// Updates the vertex inputs in the register shadow.
void __TavikILVSFFSetupVertexAssembly(ContextRecord* context);

// For chips without a vertex engine: these ignore the program.
int __TavikActivateILVSProgram_StubPreTCL(ContextRecord* context, ILVertexProgram* program, std::uint32_t vertexInputs);
int __TavikLoadILVSProgram_StubPreTCL(ContextRecord* context, ILVertexProgram* program);
}
