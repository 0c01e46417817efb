// A vertex program as it is handed to the chip: the language, the constants and where the inputs come from. Made by the
// fixed-function generator, the vertex-shader objects and the ARB programs. Zero-filled is empty and valid.
#pragma once

#include <cstdint>

#include "client/context/shaders/tokens.h"

struct CompiledVertexProgram;

// Where an input register comes from; the interpreter's bindings use the same numbers.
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
  std::uint8_t compiled;  // the chip has code for it
  std::uint8_t failed;    // the chip cannot run it; stays set until the code that owns the program clears it
  std::uint8_t spare;
  std::uint8_t withoutPointSize, withoutBackColors;  // the program may write them, but they are not used
  std::uint8_t softPoints;                           // their sizes grow by a pixel (coverage.h)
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
// 0: the program has code for the chip. Anything else is a VsResult or says that memory ran out; the program has none.
int __TavikCompileILVS(ContextRecord* context, ILVertexProgram* program);
// Frees what compiling made; the tokens stay.
void __TavikReleaseILVS(ContextRecord* context, ILVertexProgram* program);

// Makes the program the one that vertices go through. 1: it cannot be, and the context has gone over to the processor.
int __TavikActivateILVS(ContextRecord* context, ILVertexProgram* program, std::uint32_t vertexInputs);
int __TavikLoadILVS(ContextRecord* context, ILVertexProgram* program);
int __TavikLoadILVSCode(ContextRecord* context, ILVertexProgram* program);
int __TavikLoadILVSConstants(ContextRecord* context, ILVertexProgram* program);
void __TavikLoadVSProgram(ContextRecord* context, ILVertexProgram* program);
void __TavikWriteILVSConstants(ContextRecord* context, ILVertexProgram* program);
// For the interpreter too; four floats as words.
void __TavikILVSFFSetupVertexAssembly(ContextRecord* context);

// Where vertex programs are not loaded at all.
int __TavikActivateILVSProgram_StubPreTCL(ContextRecord* context, ILVertexProgram* program, std::uint32_t vertexInputs);
int __TavikLoadILVSProgram_StubPreTCL(ContextRecord* context, ILVertexProgram* program);
int __TavikLoadILVSConstants_StubPreTCL(ContextRecord* context, ILVertexProgram* program);
}
