// Register allocation for the symbols of a vertex shader: inputs, constants and temporaries. Both compilers use it.
#pragma once

#include "client/context/shaders/tokens.h"
#include "client/shaders/vertex_programs/il_variant.h"

constexpr std::uint32_t noRegister = ~0u;

struct ShaderPlace {
  ILRegisterType file;          // IL_REG_INPUT, IL_REG_CONST or IL_REG_TEMP
  std::uint32_t number;         // a matrix has the next three too, one row each
  std::uint32_t component = 0;  // of a scalar
};

// The constructor assigns inputs and constants, and records them in the variant. Temporaries are allocated instruction
// by instruction.
class ShaderRegisters {
 public:
  ShaderRegisters(ContextRecord* ctx, const VertexShaderObject& object, ILVertexShaderVariant& variant,
                  std::uint32_t temporaries);

  void beginInstruction(std::size_t number);
  void __TavikTCLVSReleaseDeadTemporaries(std::size_t number);
  std::uint32_t AllocateInternalTemp();
  void releaseTemporary(std::uint32_t number) { release(number, 1); }
  std::uint32_t takeConstant() { return constants_++; }
  void finish();

  const ShaderPlace* find(const VertexShaderSymbol* symbol) const {
    const auto found = places_.find(symbol);
    return found == places_.end() ? nullptr : &found->second;
  }
  // Swizzle of a source, adapted to the register that holds its symbol.
  std::uint32_t select(const VertexShaderSource& source) const;

  std::uint32_t inputs = 1;
  std::uint32_t temporariesUsed = 0;  // highest one + 1
  bool ok = true;                     // false: out of temporaries

 private:
  template <class Do>
  void forEachRead(Do run) const;
  void __TavikTCLVSAssignInputRegisters();
  bool ownLatch(InputLatches& latches, const VertexShaderSymbol& symbol, std::uint32_t input) const;
  const float* valueOf(const VertexShaderSymbol& symbol) const;  // null: part of the vertex
  void addOther(InputLatches& latches, const VertexShaderSymbol& symbol, std::uint32_t input) const;
  void noteKind(const VertexShaderSymbol& symbol, std::uint32_t input) const;
  void __TavikTCLVSAllocateOperandConstants(GLenum storage);
  void __TavikTCLVSAllocateConstant(const VertexShaderSymbol& symbol);
  void settleConstants();
  std::uint32_t take(int registers, std::uint32_t components, std::uint32_t& component);
  void release(std::uint32_t first, int registers);
  void __TavikTCLVSAllocateLocal(const VertexShaderSymbol& symbol);
  void placeBlock(const SymbolBlock& block);
  bool isDead(const VertexShaderSymbol& symbol, std::size_t after) const;

  ContextRecord* ctx_;
  const VertexShaderObject& object_;
  ILVertexShaderVariant& variant_;
  std::unordered_map<const VertexShaderSymbol*, ShaderPlace> places_;
  std::vector<std::uint32_t> taken_;  // components in use of each temporary; 1 to 3: scalars
  std::uint32_t constants_ = 0;
  std::int32_t liveLocals_ = 0;
  bool indexesLocals_ = false;
};
