// Vertex shaders for the processor, where the chip has no vertex engine: each instruction knows the routine that does
// it, and all operands lie in one file of registers.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "client/core/forward.h"

struct VertexShaderObject;
struct VertexShaderSymbol;
struct VertexShaderSwPrivate;
struct SoftwareVertex;

using SwRegister = std::array<float, 4>;  // a scalar has its value in all four

struct VertexShaderSwOperand {
  std::int64_t place = 0;
  std::uint32_t select = 0x3210;  // as in VertexShaderSource
  bool relative = false;          // to the address register; outside its block it is zero
  std::int64_t blockBegin = 0, blockEnd = 0;
};

struct VertexShaderSwInstruction {
  using Executor = void (*)(VertexShaderSwPrivate& program, const VertexShaderSwInstruction& instruction);
  Executor executor;
  std::uint32_t result = 0, mask = 15;
  bool scalar = false;     // the result is
  std::uint32_t rows = 1;  // registers of an indexed element
  VertexShaderSwOperand source[3];
};

struct VertexShaderSwPrivate {
  struct Input {
    std::uint32_t place;
    std::uint32_t code, index;  // a VariantSource; for `own`, where the vertex has it among its attributes
    bool own;
  };
  struct Constant {
    const VertexShaderSymbol* symbol;
    std::uint32_t place;
  };
  std::vector<VertexShaderSwInstruction> code;
  std::vector<SwRegister> registers;  // first the outputs, by ShaderOutput, and one that is zero
  std::int32_t addressRegister = 0;
  std::vector<Input> inputs;
  std::vector<Constant> constants, variants;  // the latter have values of their own for each vertex
  float normalW = 0;                          // w of the normal: 1 for ARB programs, 0 for shaders
  // As the present state wants the outputs
  bool writesPointSize = false;
  std::uint32_t rectangles = 0;  // sets that are passed as fractions
  std::array<float, 2> rectangleScale[8] = {};
};
constexpr std::uint32_t swOutputs = 15, swZero = swOutputs;

// The routine of an operation; null: there is none.
VertexShaderSwInstruction::Executor swExecutorOf(std::uint32_t op);

extern "C" {
std::uint8_t __glVertexShaderCompileProgram(ContextRecord* ctx, VertexShaderObject* object);
void __glVertexShaderLoadProgram(ContextRecord* ctx, VertexShaderObject* object);
void __glVertexShaderSetupShader(ContextRecord* ctx);  // before a batch of vertices
void __glVertexShaderCopyVariantData(ContextRecord* ctx, SoftwareVertex* vertex);
void __glVertexShaderRunProgram(ContextRecord* ctx, SoftwareVertex* vertex);
}
