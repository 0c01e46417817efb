// Vertex shaders on the CPU, for chips without a vertex engine. Each instruction has a pointer to its routine, and all
// operands are in one register file.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "client/core/forward.h"

struct VertexShaderObject;
struct VertexShaderSymbol;
struct VertexShaderSwPrivate;
struct SoftwareVertex;

using SwRegister = std::array<float, 4>;  // scalars are replicated

struct VertexShaderSwOperand {
  std::int64_t reg = 0;
  std::uint32_t select = 0x3210;  // as in VertexShaderSource
  bool relative = false;          // to the address register; reads outside of the block give 0
  std::int64_t blockBegin = 0, blockEnd = 0;
};

struct VertexShaderSwInstruction {
  using Executor = void (*)(VertexShaderSwPrivate& program, const VertexShaderSwInstruction& instruction);
  Executor executor;
  std::uint32_t result = 0, mask = 15;
  bool scalar = false;     // the result is a scalar
  std::uint32_t rows = 1;  // registers of an indexed element
  VertexShaderSwOperand source[3];
};

struct VertexShaderSwPrivate {
  struct Input {
    std::uint32_t reg;
    std::uint32_t code, index;  // VariantSource and its index; if `own`, `index` is the generic attribute that holds it
    bool own;
  };
  struct Constant {
    const VertexShaderSymbol* symbol;
    std::uint32_t slot;  // its first register; for `variants`, the generic attribute that holds it
  };
  std::vector<VertexShaderSwInstruction> code;
  std::vector<SwRegister> registers;  // outputs, by ShaderOutput, then a zero, then all others
  std::int32_t addressRegister = 0;
  std::vector<Input> inputs;
  std::vector<Constant> constants, variants;  // values of `variants` are copied to each vertex
  float normalW = 0;                          // w of the normal: 1 for ARB programs, 0 for shaders
  bool writesPointSize = false;               // in the current state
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
