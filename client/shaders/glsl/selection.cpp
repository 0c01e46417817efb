// Parts of values: elements, columns, components and members. Only run-time indices generate code.
#include <algorithm>

#include "client/shaders/glsl/analyzer.h"
#include "client/shaders/glsl/compiler.h"

using namespace glslang;

namespace glsl {

Operand TZOXCompiler::GetSubElement(const Operand& base, int index) {
  Operand result = operandOn(&symbols->emplace_back(base.symbol->element(index)));
  result.relativeAddress = base.relativeAddress;
  result.swizzle |= base.swizzle & (swizzleNegate | swizzleInvert);
  result.takeIndex(base);
  return result;
}

Operand TZOXCompiler::member(const Operand& structure, std::size_t index) {
  if (!structure.symbol) return structure;
  const Symbol& whole = *structure.symbol;
  const StructMembers& members = *whole.GetType().structure;
  const SymbolType& type = members[index].type;
  const std::int32_t registers = GetStructRegisterUsed(members, index);
  Symbol* const part = newSymbol(isSampler(type.dimension) ? FREQ_UNIFORM : whole.GetFreq(), type,
                                 whole.GetILID() + static_cast<std::uint32_t>(registers), whole.GetName());
  part->SetIsOutOrInOut(whole.GetIsOutOrInOut());
  part->samplerPlace = whole.samplerPlace;
  part->samplerPlace.registers += registers;
  Operand result = operandOn(part);
  result.relativeAddress = structure.relativeAddress;
  if (type.samplers()) result.takeIndex(structure);
  return result;
}

Operand TZOXCompiler::part(const Operand& whole, int index) {
  const bool hasMembers = !whole.symbol || (!whole.symbol->GetIsArray() && whole.symbol->GetType().structure);
  if (hasMembers) return member(whole, static_cast<std::size_t>(index));
  if (whole.symbol->GetIsArray()) whole.symbol->AddArrayElementUsed(index);
  return GetSubElement(whole, index);
}

void TZOXCompiler::indexDirect(int index) {
  Symbol* const symbol = top().symbol;
  if (!symbol || symbol->GetType().isVector()) return ApplySwizzle(top(), 1, &index);
  index = std::clamp(index, 0, symbol->GetType().parts() - 1);
  if (symbol->GetIsArray()) symbol->AddArrayElementUsed(index);
  top() = GetSubElement(top(), index);
}

void TZOXCompiler::indexIndirect(TIntermBinary* node) {
  TraverseNode(node->getLeft());
  TIntermSymbol* const variable = node->getRight()->getAsSymbolNode();
  for (const UnrolledLoop& loop : unrolledLoops)
    if (variable && variable->getId() == loop.counter) return indexDirect(loop.index);

  Operand base = pop();
  TraverseValue(node->getRight());
  Operand index = pop();
  if (!base.symbol || !index.symbol) return push(base);
  const SymbolType& type = base.symbol->GetType();
  const SymbolFreq freq = base.symbol->GetFreq();
  if (type.isVector()) {
    if (index.relativeAddress) index = kept(index);
    base.indexSymbol = index.symbol;
    base.indexSwizzle = index.swizzle;
    return push(base);
  }
  if (isSampler(type.dimension)) return push(indexSamplers(GetSubElement(base, 0), index, 1, type.count));
  // Run-time indices need consecutive registers. Literals are moved later, and of the inputs only arrays of vectors can
  // be addressed: all others are copied to temporaries.
  const bool isVariable = freq == FREQ_VARIABLE || freq == FREQ_TEMPORARY;
  const bool isInput = freq != FREQ_LITERAL && freq != FREQ_UNIFORM && !isVariable;
  if (type.isArray) base.symbol->useAllElements();
  if (freq == FREQ_LITERAL || (isInput && !(type.isArray && type.element().isVector() && type.dimension)))
    base = kept(base);
  if (base.symbol->GetRegType() == IL_REG_TEMP && !base.relativeAddress)
    currentFunction->addressedArrays.push_back(base.symbol);

  Operand element = GetSubElement(base, 0);
  const SymbolType& one = element.symbol->GetType();
  const std::int32_t stride = freq == FREQ_UNIFORM ? one.GetPackedRegisterUsed() : one.GetRegisterUsed();
  const Operand address = operandOn(GetNewTemp(DIMENSION_SCALAR));
  const Operand outer = base.relativeAddress ? operandOn(base.relativeAddress) : constantOperand(SWIZ_ZERO);
  if (stride != 1)
    vectorOp(IL_MAD, address, {index, operandOn(AddFloatConstantDef({static_cast<float>(stride)})), outer});
  else if (outer.symbol)
    vectorOp(IL_ADD, address, {index, outer});
  else
    vectorOp(IL_MOV, address, {index});
  element.relativeAddress = address.symbol;
  push(type.samplers() ? indexSamplers(element, index, one.GetRegisterUsed(), type.count) : element);
}

void TZOXCompiler::swizzle(TIntermBinary* node) {
  TraverseNode(node->getLeft());
  int selection[4];
  int count = 0;
  for (TIntermNode* selector : node->getRight()->getAsAggregate()->getSequence())
    if (count < 4) selection[count++] = indexOf(selector);
  ApplySwizzle(top(), count, selection);
}

}  // namespace glsl
