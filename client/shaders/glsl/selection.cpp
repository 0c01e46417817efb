// Parts of values: elements, columns, components and members. Nothing is generated for them but run-time indices.
#include <algorithm>

#include "client/shaders/glsl/analyzer.h"
#include "client/shaders/glsl/compiler.h"

using namespace glslang;

namespace glsl {

namespace {

// How a part of a value is named behind it, by the register where it starts.
std::string pathTo(const SymbolType& type, std::int32_t offset) {
  if (type.dimension != DIMENSION_STRUCT) return {};
  std::string path;
  if (type.isArray) path = elementName({}, offset / type.structRegisters);
  offset %= type.structRegisters;
  for (const StructMember& member : *type.structure) {
    const std::int32_t registers = member.type.GetRegisterUsed();
    if (offset < registers) return path + "." + member.name + pathTo(member.type, offset);
    offset -= registers;
  }
  return path;
}

}  // namespace

Operand TZOXCompiler::GetSubElement(const Operand& base, int index) {
  Operand result = operandOn(&symbols->emplace_back(base.symbol->element(index)));
  result.relativeAddress = base.relativeAddress;
  result.swizzle |= base.swizzle & (swizzleNegate | swizzleInvert);
  return result;
}

// Samplers take no room in a structure. Each is a sampler of its own, whose name says where it stands.
Operand TZOXCompiler::memberSampler(const Operand& structure, std::size_t index) {
  ZOXFunction& function = *currentFunction;
  const Symbol& whole = *structure.symbol;
  const SymbolType& type = (*whole.GetType().structure)[index].type;
  const auto root = std::ranges::find(function.uniforms, whole.GetName(), &Symbol::GetName);
  if (whole.GetFreq() != FREQ_UNIFORM || structure.relativeAddress || root == function.uniforms.end()) {
    internalError(structure.relativeAddress ? "indirection on samplers not supported"
                                            : "samplers in structures are not supported");
    return operandOn(GetNewTemp(DIMENSION_SCALAR));
  }
  const std::string name =
      whole.GetName() + pathTo((*root)->GetType(), static_cast<std::int32_t>(whole.GetILID() - (*root)->GetILID()) +
                                                       GetStructRegisterUsed(*whole.GetType().structure, index));
  const auto known = std::ranges::find(function.samplers, name, &Symbol::GetName);
  if (known != function.samplers.end()) return operandOn(*known);
  return operandOn(function.samplers.emplace_back(
      newSymbol(FREQ_UNIFORM, type, reserve(function.samplerCount, type.GetRegisterUsed(), 128), name)));
}

Operand TZOXCompiler::member(const Operand& structure, std::size_t index) {
  if (!structure.symbol) return structure;
  const Symbol& whole = *structure.symbol;
  const StructMembers& members = *whole.GetType().structure;
  const SymbolType& type = members[index].type;
  if (isSampler(type.dimension)) return memberSampler(structure, index);
  Symbol* const part =
      newSymbol(whole.GetFreq(), type,
                whole.GetILID() + static_cast<std::uint32_t>(GetStructRegisterUsed(members, index)), whole.GetName());
  part->SetIsOutOrInOut(whole.GetIsOutOrInOut());
  Operand result = operandOn(part);
  result.relativeAddress = structure.relativeAddress;
  return result;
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
  if (isSampler(type.dimension)) {
    index = kept(index);  // for the lookup, whose coordinates may change it
    base.indexSymbol = index.symbol;
    base.indexSwizzle = index.swizzle;
    return push(base);
  }
  // Literals do not keep their places, and inputs are addressed by the vector only.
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
  push(element);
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
