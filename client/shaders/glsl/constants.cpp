#include <algorithm>
#include <bit>

#include "client/shaders/glsl/generator.h"

using namespace glslang;

namespace glsl {

namespace {

float floatOf(const TConstUnion& value) {
  switch (value.getType()) {
    case EbtInt:
      return static_cast<float>(value.getIConst());
    case EbtBool:
      return value.getBConst() ? 1.0f : 0.0f;
    case EbtDouble:  // floats too
      return static_cast<float>(value.getDConst());
    default:
      return 0;
  }
}

}  // namespace

Operand CodeGenerator::TraverseConstantNode(const TConstUnionArray& values, const TType& type) {
  std::vector<std::uint8_t> registers;
  const SymbolType shape = GetTypeFromTType(type);
  if (isLarge(shape) && !reserve(shape.GetRegisterUsed())) return constantOperand(IL_0);
  appendRegisters(type, registers);
  // The list can be longer than the type asks for.
  std::vector<Words> words;
  int next = 0;
  for (const std::uint8_t components : registers) {
    Words& word = words.emplace_back(Words{});
    for (int c = 0; c < components && next < values.size(); ++c)
      word[static_cast<std::size_t>(c)] =
          std::bit_cast<std::uint32_t>(floatOf(values[static_cast<std::size_t>(next++)]));
  }

  // 0.0 and 1.0 can be selected without a register.
  constexpr std::uint32_t one = std::bit_cast<std::uint32_t>(1.0f);
  if (shape.dimension <= DIMENSION_VEC4 && !shape.isArray &&
      std::ranges::all_of(words[0], [](std::uint32_t w) { return w == 0 || w == one; })) {
    Operand operand = constantOperand(IL_0, componentsOf(shape.dimension));
    for (std::size_t c = 0; c < operand.width; ++c) operand.select[c] = words[0][c] ? IL_1 : IL_0;
    return operand;
  }
  Symbol* const symbol = newSymbol(FREQ_LITERAL, shape);
  symbol->values = std::move(words);
  return operandOn(symbol);
}

Operand CodeGenerator::GetConstOperand(float value) {
  Symbol* const symbol = newSymbol(FREQ_LITERAL, {});
  symbol->values = {Words{std::bit_cast<std::uint32_t>(value)}};
  return operandOn(symbol);
}

}  // namespace glsl
