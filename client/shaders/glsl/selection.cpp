// Parts of values: elements, columns, components and members. Nothing is generated for them but run-time indices.
#include <algorithm>
#include <bit>

#include "client/shaders/glsl/generator.h"

using namespace glslang;

namespace glsl {

namespace {

int integerOf(const TConstUnion& value) {
  switch (value.getType()) {
    case EbtInt:
      return value.getIConst();
    case EbtBool:
      return value.getBConst();
    case EbtDouble:  // floats too
      return static_cast<int>(value.getDConst());
    default:
      return 0;
  }
}

bool isVector(const Operand& operand) { return !operand.type.isArray && operand.type.dimension <= DIMENSION_VEC4; }

}  // namespace

int indexOf(TIntermTyped* node) {
  TIntermConstantUnion* const constant = node->getAsConstantUnion();
  return constant ? integerOf(constant->getConstArray()[0]) : 0;
}

Operand CodeGenerator::GetSubElement(Operand base, std::int32_t index) {
  base.type = base.type.element();
  base.width = static_cast<std::uint8_t>(componentsOf(base.type.dimension));
  base.registerOffset += index * base.type.GetRegisterUsed();
  return base;
}

Operand CodeGenerator::constantIndex(Operand base, std::int32_t index) {
  if (isVector(base)) return component(base, index);
  index = std::clamp(index, 0, (base.type.isArray ? base.type.count : componentsOf(base.type.dimension)) - 1);
  if (base.type.isArray && base.isWhole()) base.symbol->AddArrayElementUsed(index);
  return GetSubElement(base, index);
}

Operand CodeGenerator::variableIndex(TIntermBinary* node) {
  Operand base = TraverseNode(node->getLeft());
  const Mark after = mark();
  const Operand index = Value(node->getRight());
  // The counter of an unrolled loop.
  if (!index.symbol) return constantIndex(base, index.select[0] == IL_1);
  if (index.symbol->freq == FREQ_LITERAL && !index.relativeAddress) {
    const Words& words = index.symbol->values[static_cast<std::size_t>(index.registerOffset)];
    const float value = std::bit_cast<float>(words[index.select[0] & 3]);
    return constantIndex(base, static_cast<std::int32_t>(std::clamp(index.negate ? -value : value, -1.0f, 65536.0f)));
  }
  if (isVector(base)) {
    base.index = &indices_.emplace_back(index);
    return base;
  }
  if (isSampler(base.type.dimension)) {
    internalError("indirection on samplers not supported");
    return placeholder(node);
  }
  // Literals of one program share registers and do not stand in a row.
  if (base.symbol && base.symbol->freq == FREQ_LITERAL) {
    const Operand kept = GetNewTemp(base.type);
    insertAt(after.position, [&] { move(kept, base); });
    base = kept;
  }
  if (base.type.isArray && base.isWhole()) base.symbol->useAllElements();

  const Operand element = GetSubElement(base, 0);
  const bool packed = base.symbol && base.symbol->freq == FREQ_UNIFORM;
  const std::int32_t stride = packed ? element.type.GetPackedRegisterUsed() : element.type.GetRegisterUsed();
  const Operand address = GetNewTemp(DIMENSION_SCALAR);
  Operand outer;
  if (base.relativeAddress) outer = operandOn(base.relativeAddress);
  if (stride != 1)
    AddVectorOp(IL_MAD, address,
                {index, GetConstOperand(static_cast<float>(stride)), outer.symbol ? outer : constantOperand(IL_0)});
  else if (outer.symbol)
    AddVectorOp(IL_ADD, address, {index, outer});
  else
    AddVectorOp(IL_MOV, address, {index});
  Operand result = element;
  result.relativeAddress = address.symbol;
  return result;
}

Operand CodeGenerator::member(TIntermBinary* node) {
  Operand base = TraverseNode(node->getLeft());
  const int index = indexOf(node->getRight());
  base.registerOffset += GetStructRegisterUsed(*node->getLeft()->getType().getStruct(), index);
  base.type = GetTypeFromNode(node);
  base.width = static_cast<std::uint8_t>(componentsOf(base.type.dimension));
  if (isSampler(base.type.dimension)) {
    internalError("samplers in structures are not supported");
    return placeholder(node);
  }
  return base;
}

Operand CodeGenerator::ApplySwizzle(const Operand& base, std::span<const int> selection) {
  Operand result = base;
  result.width = 0;
  for (const int index : selection) result.select[result.width++] = base.select[std::clamp(index, 0, base.width - 1)];
  result.type = {static_cast<SymbolDimension>(result.width - 1)};
  return result;
}

Operand CodeGenerator::swizzle(TIntermBinary* node) {
  const Operand base = ReadOperand(TraverseNode(node->getLeft()));
  int selection[4];
  std::size_t count = 0;
  for (TIntermNode* selector : node->getRight()->getAsAggregate()->getSequence())
    if (TIntermConstantUnion* constant = selector->getAsConstantUnion(); constant && count < 4)
      selection[count++] = integerOf(constant->getConstArray()[0]);
  return ApplySwizzle(base, {selection, count});
}

}  // namespace glsl
