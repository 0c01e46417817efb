// Literals. Each one gets registers of its own here; the linker merges equal values.
#include <algorithm>
#include <bit>

#include "client/shaders/glsl/compiler.h"

using namespace glslang;

namespace glsl {

namespace {

float floatOf(const TConstUnion& value) {
  switch (value.getType()) {
    case EbtInt:
      return static_cast<float>(value.getIConst());
    case EbtBool:
      return value.getBConst() ? 1.0f : 0.0f;
    case EbtDouble:  // also used for floats
      return static_cast<float>(value.getDConst());
    default:
      return 0;
  }
}

// Calls `use` with the number of components of every register of a value, in order.
template <class Use>
void forEachRegister(const SymbolType& type, const Use& use) {
  for (std::int32_t e = 0; e < type.count; ++e) {
    if (type.dimension == DIMENSION_STRUCT)
      for (const StructMember& member : *type.structure) forEachRegister(member.type, use);
    else
      for (int r = isMatrix(type.dimension) ? componentsOf(type.dimension) : 1; r > 0; --r)
        use(componentsOf(type.dimension));
  }
}

}  // namespace

void TZOXCompiler::defineConstant(std::uint32_t number, const Words& values) {
  Tokens& code = currentFunction->constantCode;
  code.insert(code.end(), {IL_DEF, ilRegister(IL_REG_CONST, number)});
  code.insert(code.end(), std::begin(values), std::end(values));
}

void TZOXCompiler::TraverseConstantNode(TIntermConstantUnion* node) {
  addConstant(node->getConstArray(), GetTypeFromNode(node));
}

void TZOXCompiler::addConstant(const TConstUnionArray& values, const SymbolType& type) {
  std::uint32_t number = reserve(currentFunction->floatConstantCount, type.GetRegisterUsed(), UNIFORM_MASK);
  push(operandOn(newSymbol(FREQ_LITERAL, type, number)));
  if (stopped) return;
  int next = 0;
  forEachRegister(type, [&](int components) {
    Words words = {};
    // The list can have fewer or more values than the type has components.
    for (int c = 0; c < components && next < values.size(); ++c)
      words[static_cast<std::size_t>(c)] =
          std::bit_cast<std::uint32_t>(floatOf(values[static_cast<std::size_t>(next++)]));
    defineConstant(number++, words);
  });
}

// Several shaders of a stage may initialise the same global. The linker accepts that if all give the same constant.
void TZOXCompiler::initialize(Symbol& global, const TIntermTyped* value) {
  global.isInitialized = true;
  const TIntermConstantUnion* const constant = value->getAsConstantUnion();
  if (!constant) return;
  global.initialValue.emplace();
  for (int i = 0; i < constant->getConstArray().size(); ++i)
    global.initialValue->push_back(floatOf(constant->getConstArray()[i]));
}

Symbol* TZOXCompiler::AddFloatConstantDef(const float (&values)[4]) {
  const std::uint32_t number = reserve(currentFunction->floatConstantCount, 1, UNIFORM_MASK);
  defineConstant(number, std::bit_cast<Words>(values));
  return newSymbol(FREQ_LITERAL, {DIMENSION_VEC4}, number);
}

// By index: 3.0, 2.0, degrees per radian, radians per degree, 0.5.
Operand TZOXCompiler::GetConstOperand(int index) {
  constexpr float table[][4] = {{3, 2, 57.29578f, 0.017453292f}, {0.5f}};
  Symbol*& symbol = currentFunction->constantTableSymbols[index / 4];
  if (!symbol) symbol = AddFloatConstantDef(table[index / 4]);
  return replicated(operandOn(symbol), index % 4);
}

}  // namespace glsl
