// A value while code is generated for it: a symbol, or the part of one that has been selected so far.
#pragma once

#include <cstdint>

#include "client/shaders/glsl/function.h"

namespace glsl {

struct Operand {
  Symbol* symbol = nullptr;  // null: only the constants 0.0 and 1.0 are selected
  SymbolType type;
  std::int32_t registerOffset = 0;
  std::uint8_t width = 0;                             // selected components; 0: no value at all
  std::uint8_t select[4] = {IL_X, IL_Y, IL_Z, IL_W};  // ILSelect
  bool negate = false;
  bool saturate = false;              // of a destination
  Symbol* relativeAddress = nullptr;  // a scalar that is added to the register number
  // v[i]: which of the selected components is meant, is known only at run time. ReadOperand resolves it.
  const Operand* index = nullptr;

  bool isSingleRegister() const { return type.GetRegisterUsed() == 1; }
  bool isWhole() const { return symbol && symbol->type.isArray == type.isArray && !registerOffset && !relativeAddress; }
};

Operand operandOn(Symbol* symbol);
// 0.0 or 1.0 in all components.
Operand constantOperand(ILSelect zeroOrOne, int width = 1);
// Component number `i` of what is selected. More than there are: the last.
Operand component(Operand operand, int i);
// Components that the operand does not have read 0.0, for instructions that always combine four.
Operand ZeroUnusedCmp(Operand operand);

std::uint32_t sourceModifier(const Operand& operand);
// The components stand where they belong: `v.xz`, not `v.zx`.
std::uint32_t destinationModifier(const Operand& operand);
Reference reference(const Operand& operand, std::uint32_t modifier, std::int32_t registerIndex = 0);

}  // namespace glsl
