#include "client/shaders/glsl/operand.h"

#include <algorithm>

namespace glsl {

Operand operandOn(Symbol* symbol) {
  Operand operand;
  operand.symbol = symbol;
  operand.type = symbol->type;
  operand.width = static_cast<std::uint8_t>(componentsOf(symbol->type.dimension));
  return operand;
}

Operand constantOperand(ILSelect zeroOrOne, int width) {
  Operand operand;
  operand.type.dimension = static_cast<SymbolDimension>(width - 1);
  operand.width = static_cast<std::uint8_t>(width);
  std::ranges::fill(operand.select, static_cast<std::uint8_t>(zeroOrOne));
  return operand;
}

Operand component(Operand operand, int i) {
  operand.select[0] = operand.select[std::clamp(i, 0, operand.width - 1)];
  operand.width = 1;
  operand.type = {};
  return operand;
}

Operand ZeroUnusedCmp(Operand operand) {
  while (operand.width < 4) operand.select[operand.width++] = IL_0;
  return operand;
}

std::uint32_t sourceModifier(const Operand& o) {
  std::uint32_t modifier = o.negate ? ilNegateAll : 0;
  for (int i = 0; i < 4; ++i) modifier |= std::uint32_t{o.select[std::min(i, o.width - 1)]} << 4 * i;
  return modifier;
}

std::uint32_t destinationModifier(const Operand& o) {
  std::uint32_t mask = 0;
  for (int i = 0; i < o.width; ++i) mask |= 1u << o.select[i];
  return ilWriteMask(mask) | (o.saturate ? ilSaturate : 0);
}

Reference reference(const Operand& o, std::uint32_t modifier, std::int32_t registerIndex) {
  return {o.symbol, o.registerOffset + registerIndex, modifier, o.relativeAddress};
}

}  // namespace glsl
