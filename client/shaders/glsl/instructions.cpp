// The operand stack, and operations that generate instructions from it. Comments in brackets list the operands that a
// routine pops, the top one last.
#include <algorithm>

#include "client/shaders/glsl/compiler.h"

namespace glsl {

namespace {

constexpr int nodeSources = 3;

std::uint32_t withControl(std::uint32_t op, const Operand& source) {
  switch (op) {
    case IL_DIV:
    case IL_LN:
    case IL_LOG2:
    case IL_RCP:
    case IL_RSQ:
      return ilOpcodeToken(static_cast<ILOpcode>(op), IL_ZERO_LARGE);
    case IL_NRM:
      return ilOpcodeToken(IL_NRM, IL_ZERO_LARGE | (source.select(3) == SWIZ_ZERO ? 0 : ilLengthOfAll));
    case IL_NOISE:
      return ilOpcodeToken(IL_NOISE, static_cast<std::uint32_t>(source.GetVectorDimension()) - 1);
    default:
      return op;
  }
}

}  // namespace

// ---- The stack ------------------------------------------------------------------------------------------------------

Operand TZOXCompiler::pop() {
  const Operand operand = top();
  operandStack.pop_back();
  return operand;
}

void TZOXCompiler::StackSwap() { std::swap(operandStack.end()[-1], operandStack.end()[-2]); }

void TZOXCompiler::StackReverse(std::size_t count) {
  std::reverse(operandStack.end() - static_cast<std::ptrdiff_t>(count), operandStack.end());
}

Operand TZOXCompiler::kept(const Operand& operand) {
  const SymbolType& type = operand.symbol->GetType();
  Operand copy = operandOn(GetNewTemp(type.isVector() ? SymbolType{vectorOf(operand.GetVectorDimension())} : type));
  if (type.samplers()) {
    copy.symbol->samplerPlace = operand.symbol->samplerPlace;
    copy.takeIndex(operand);
  }
  if (!stopped) appendSimpleOpCode(currentFunction->code, IL_MOV, copy, {&operand, 1});
  return copy;
}

// To be called before a variable changes: copies operands on the stack that refer to variables.
void TZOXCompiler::KeepValues(std::size_t consumed) {
  for (std::size_t i = 0; i + consumed < operandStack.size(); ++i)
    if (operandStack[i].symbol && operandStack[i].symbol->isVariable()) operandStack[i] = kept(operandStack[i]);
}

Operand TZOXCompiler::ReadOperand(const Operand& operand) {
  if (!operand.indexSymbol || (operand.symbol && !operand.symbol->GetType().isVector())) return operand;
  Operand index = operandOn(operand.indexSymbol), vector = operand;
  index.swizzle = operand.indexSwizzle;
  vector.indexSymbol = nullptr;
  push(index);
  push(vector);
  push(operandOn(GetNewTemp(DIMENSION_SCALAR)));
  AddComponentSelectOp();
  return pop();
}

// An index beyond the vector reads its last component. Operand stack: index, vector, result.
void TZOXCompiler::AddComponentSelectOp() {
  const Operand result = pop(), vector = pop();
  Operand index = pop();
  const int last = vector.GetVectorDimension() - 1;
  // IL_SELECT can compare with -1.0, 0.0 and 1.0, but not with 2.0: four components need an index reduced by 1.
  constexpr std::uint32_t compareValues[] = {4, 0, 2};
  const int bias = last == 3;
  if (bias) index = vectorOp(IL_SUB, operandOn(GetNewTemp(DIMENSION_SCALAR)), {index, constantOperand(SWIZ_ONE)});
  Operand others = replicated(vector, last);
  for (int i = last - 1; i >= 0; --i) {
    push(others);
    push(replicated(vector, i));
    push(index);
    push(result);
    AddSelectOp(IL_EQ, compareValues[i - bias + 1]);
    others = pop();
  }
  push(others);
}

// ---- Instructions ---------------------------------------------------------------------------------------------------

void TZOXCompiler::appendOpCode(std::uint32_t op, const Operand& dst, std::span<const Operand> srcs) {
  if (stopped) return;
  // An instruction that takes an array as a whole uses all its elements.
  for (const Operand& source : srcs)
    if (source.symbol && source.symbol->GetIsArray()) source.symbol->useAllElements();
  Tokens& code = currentFunction->code;
  if (dst.indexSymbol) {
    const Operand indices = operandOn(AddFloatConstantDef({0, 1, 2, 3}));
    return appendSimpleOpCode(code, op, dst, srcs, &indices);
  }
  if (!IsRealSwizzle(dst)) return appendSimpleOpCode(code, op, dst, srcs);
  Operand value = operandOn(GetNewTemp(vectorOf(dst.GetVectorDimension()))), target = dst;
  appendSimpleOpCode(code, op, value, srcs);
  SetReverseSwizzle(value, target, dst);
  appendSimpleOpCode(code, IL_MOV, target, {&value, 1});
}

// Pops the operands of an instruction, calls `write` with them, and pushes the destination.
template <class Write>
void TZOXCompiler::writeFromStack(int count, const Write& write) {
  if (top().symbol && top().symbol->isVariable()) KeepValues(static_cast<std::size_t>(count));
  const bool guarded = AddEarlyReturnIf();
  const Operand destination = pop();
  Operand sources[nodeSources];
  for (int i = 0; i < count - 1; ++i) sources[i] = pop();
  write(destination, std::span<const Operand>(sources, static_cast<std::size_t>(count) - 1));
  push(destination);
  if (guarded) AddEarlyReturnEndIf();
}

void TZOXCompiler::AddVectorOp(std::uint32_t op, int count) {
  writeFromStack(count, [&](const Operand& destination, std::span<const Operand> sources) {
    appendOpCode(withControl(op, sources[0]), destination, sources);
  });
}

void TZOXCompiler::AddScalarOp(std::uint32_t op, int count) {
  writeFromStack(count, [&](const Operand& destination, std::span<const Operand> sources) {
    if (destination.symbol && isMatrix(destination.symbol->GetType().dimension))
      return internalError("matrix destinations cannot hold scalar operation results.");
    for (int c = 0; c < 4; ++c) {
      if (destination.select(c) == SWIZ_NONE) continue;
      Operand one = destination, read[nodeSources];
      one.SetScalarMask(c);
      std::ranges::transform(sources, read, [&](const Operand& source) { return replicated(source, c); });
      appendOpCode(withControl(op, sources[0]), one, {read, sources.size()});
    }
  });
}

Operand TZOXCompiler::vectorOp(std::uint32_t op, const Operand& destination, std::initializer_list<Operand> sources) {
  operandStack.insert(operandStack.end(), std::rbegin(sources), std::rend(sources));
  push(destination);
  AddVectorOp(op, static_cast<int>(sources.size()) + 1);
  return pop();
}

Operand TZOXCompiler::scalarOp(std::uint32_t op, const Operand& destination, std::initializer_list<Operand> sources) {
  operandStack.insert(operandStack.end(), std::rbegin(sources), std::rend(sources));
  push(destination);
  AddScalarOp(op, static_cast<int>(sources.size()) + 1);
  return pop();
}

// [value if false, value if true, tested, result]
void TZOXCompiler::AddSelectOp(ILRelation relation, std::uint32_t compareValue) {
  const Operand result = pop();
  const Operand tested = pop(), holds = pop(), fails = pop();
  const Operand sources[] = {tested, holds, fails};
  appendOpCode(ilOpcodeToken(IL_SELECT, relation | compareValue << 6), result, sources);
  push(result);
}

Operand TZOXCompiler::selectOp(ILRelation relation, std::uint32_t compareValue, const Operand& result,
                               const Operand& tested, const Operand& holds, const Operand& fails) {
  push(fails);
  push(holds);
  push(tested);
  push(result);
  AddSelectOp(relation, compareValue);
  return pop();
}

// Combines all components of a boolean vector. Operand stack: vector, result.
void TZOXCompiler::AddComponentWiseVectorOp(std::uint32_t op) {
  const Operand result = pop();
  Operand vector = pop(), value = replicated(vector, 0);
  if (op == IL_ADD && vector.GetVectorDimension() > 2) {  // 0.0 and 1.0 are their own squares
    ZeroUnusedCmp(vector);
    return push(vectorOp(IL_DP4, result, {vector, vector}));
  }
  for (int c = 1; c < vector.GetVectorDimension(); ++c) value = vectorOp(op, result, {replicated(vector, c), value});
  push(value);
}

// Compares components; `reduce` combines the results to one boolean, with AND (IL_MUL) or OR (IL_ADD). Operand stack:
// right, left.
void TZOXCompiler::AddCompareOp(ILRelation relation, bool reduce, std::uint32_t combine) {
  const Operand left = pop(), right = pop();
  const auto answer = [&] {
    Operand one = operandOn(GetNewTemp(DIMENSION_SCALAR));
    one.swizzle |= swizzleSaturate;
    return one;
  };
  const SymbolType type = left.symbol ? left.symbol->GetType() : SymbolType{};
  if (type.isVector()) {
    const int width = left.GetVectorDimension();
    push(vectorOp(ilOpcodeToken(IL_SET, relation), operandOn(GetNewTemp(vectorOf(width))), {left, right}));
    if (!reduce || width == 1) return;
    push(answer());
    return AddComponentWiseVectorOp(combine);
  }
  for (int i = 0; i < type.parts() && !stopped; ++i) {
    push(part(right, i));
    push(part(left, i));
    AddCompareOp(relation, true, combine);
    if (!i) continue;
    push(answer());
    AddVectorOp(combine, 3);
  }
}

// ---- Matrices -------------------------------------------------------------------------------------------------------

// vector * matrix: a dot product with each column. Operand stack: vector, matrix, result.
void TZOXCompiler::AddMatrixOp() {
  const Operand result = pop(), matrix = pop(), vector = pop();
  const int size = result.GetVectorDimension();
  constexpr std::uint32_t products[] = {IL_DP2ADD, IL_DP3, IL_DP4};
  for (int i = 0; i < size; ++i) {
    Operand one = result;
    one.SetScalarMask(i);
    const Operand sources[] = {column(matrix, i), vector, constantOperand(SWIZ_ZERO)};
    appendOpCode(products[std::max(size, 2) - 2], one, {sources, size == 2 ? 3u : 2u});
  }
  push(result);
}

// matrix * vector: sum of the weighted columns. In this order it rounds like the dot products of fixed-function
// programs, so that both compute the same vertex positions. Operand stack: vector, matrix, result.
void TZOXCompiler::AddReverseMatrixOp() {
  const Operand result = pop(), matrix = pop(), vector = pop();
  vectorOp(IL_MUL, result, {column(matrix, 0), replicated(vector, 0)});
  for (int i = 1; i < vector.GetVectorDimension(); ++i)
    vectorOp(IL_MAD, result, {column(matrix, i), replicated(vector, i), result});
  push(result);
}

// left * right, column by column. Operand stack: right, left, result.
void TZOXCompiler::AddMatrixTimesMatrixOp() {
  const Operand result = pop(), left = pop(), right = pop();
  for (int i = 0; i < result.GetVectorDimension(); ++i) {
    push(GetSubElement(right, i));
    push(left);
    push(GetSubElement(result, i));
    AddReverseMatrixOp();
    pop();
  }
  push(result);
}

// ---- Blocks and calls -----------------------------------------------------------------------------------------------

// Pops a value and opens a block that is executed if the value has this relation to 0.0 or 1.0.
void TZOXCompiler::AddIfConditionOp(ILRelation relation, Swiz value) {
  const Operand sources[] = {pop(), constantOperand(value)};
  appendSimpleOpCode(currentFunction->code, ilOpcodeToken(IL_IFC, relation), {}, sources, nullptr, false);
}

void TZOXCompiler::AddCallOp(std::size_t site) {
  flow(IL_CALL);
  flow(static_cast<std::uint32_t>(site));
}

}  // namespace glsl
