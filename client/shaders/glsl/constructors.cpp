#include <algorithm>

#include "client/shaders/glsl/compiler.h"

using namespace glslang;

namespace glsl {

namespace {

// A destination with `count` components, from `first` on.
Operand writing(Operand target, int first, int count) {
  for (int c = 0; c < 4; ++c)
    target.setSelect(c, c >= first && c < first + count ? static_cast<Swiz>(c + 1) : SWIZ_NONE);
  return target;
}

// A shifted source: its first component is read at `position`, the others after it.
Operand readingFrom(const Operand& source, int position) {
  Operand moved = source;
  const int last = source.GetVectorDimension() - 1;
  for (int c = 0; c < 4; ++c) moved.setSelect(c, source.select(std::clamp(c - position, 0, last)));
  return moved;
}

}  // namespace

// Merges consecutive literals, up to four components.
void TZOXCompiler::FoldConstants(TIntermSequence& arguments) {
  const auto literal = [&](std::size_t i) {
    return i < arguments.size() ? arguments[i]->getAsConstantUnion() : nullptr;
  };
  const auto sizeOf = [](TIntermConstantUnion* node) { return node->getType().computeNumComponents(); };
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    if (!literal(i)) continue;
    std::size_t end = i + 1;
    int total = sizeOf(literal(i));
    for (; total < 4 && literal(end) && total + sizeOf(literal(end)) <= 4; ++end) total += sizeOf(literal(end));
    if (end == i + 1) continue;
    TConstUnionArray values(total);
    int next = 0;
    for (std::size_t from = i; from < end; ++from)
      for (int c = 0; c < sizeOf(literal(from)); ++c) values[next++] = literal(from)->getConstArray()[c];
    arguments[i] =
        new TIntermConstantUnion(values, TType(literal(end - 1)->getBasicType(), EvqConst, static_cast<int>(total)));
    arguments.erase(arguments.begin() + static_cast<std::ptrdiff_t>(i) + 1,
                    arguments.begin() + static_cast<std::ptrdiff_t>(end));
  }
}

// Pushes the arguments, the first one on top, and returns their number. A matrix counts as one value per column.
std::size_t TZOXCompiler::traverseArguments(TIntermSequence& arguments) {
  FoldConstants(arguments);
  const std::size_t before = operandStack.size();
  for (TIntermNode* argument : arguments) {
    TraverseValue(argument);
    if (!top().symbol || !isMatrix(top().symbol->GetType().dimension)) continue;
    const Operand matrix = pop();
    for (int i = 0; i < matrix.symbol->GetType().parts(); ++i) push(GetSubElement(matrix, i));
  }
  const std::size_t count = operandStack.size() - before;
  StackReverse(count);
  return count;
}

void TZOXCompiler::Construct(SymbolDimension dimension, TIntermSequence& arguments) {
  std::size_t count = traverseArguments(arguments);
  const Operand result = operandOn(GetNewTemp(dimension));
  if (count == 1) {
    push(result);
    return AddVectorOp(IL_MOV, 2);
  }
  const int size = componentsOf(dimension);
  for (int filled = 0; count; --count) {
    const Operand argument = pop();
    if (filled >= size) continue;
    const int width = std::min(argument.GetVectorDimension(), size - filled);
    vectorOp(IL_MOV, writing(result, filled, width), {readingFrom(argument, filled)});
    filled += width;
  }
  push(result);
}

void TZOXCompiler::ConstructMatrix(SymbolDimension dimension, TIntermSequence& arguments) {
  std::size_t count = traverseArguments(arguments);
  const Operand matrix = operandOn(GetNewTemp(dimension));
  const int size = componentsOf(dimension), total = size * size;
  if (count == 1 && top().GetVectorDimension() == 1) {
    const Operand scalar = pop();
    for (int i = 0; i < size; ++i) {
      Operand diagonal = scalar;
      for (int c = 0; c < 4; ++c) diagonal.setSelect(c, c == i ? scalar.select(0) : SWIZ_ZERO);
      appendOpCode(IL_MOV, GetSubElement(matrix, i), {&diagonal, 1});
    }
    return push(matrix);
  }
  int filled = 0;
  for (; count; --count) {
    const int used = std::min(top().GetVectorDimension(), total - filled);
    AddArbitraryMovToMatrix(size, matrix, filled, used);
    filled += used;
    pop();
  }
  if (filled < total) internalError("Only 1-float, n-vector, and n^2 floats matrix constructors are supported.");
  push(matrix);
}

// Copies `count` components of the top operand to the matrix, from component `start` on, in column-major order.
void TZOXCompiler::AddArbitraryMovToMatrix(int size, const Operand& matrix, int start, int count) {
  const Operand source = top();
  for (int moved = 0; moved < count;) {
    const int row = (start + moved) % size, chunk = std::min(count - moved, size - row);
    vectorOp(IL_MOV, writing(GetSubElement(matrix, (start + moved) / size), row, chunk),
             {readingFrom(source, row - moved)});
    moved += chunk;
  }
}

// Constructor of a structure or an array.
void TZOXCompiler::constructParts(TIntermAggregate* node) {
  const Operand result = nodeTemp(node);
  const TIntermSequence& arguments = node->getSequence();
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    TraverseValue(arguments[i]);
    push(part(result, static_cast<int>(i)));
    AddVectorOp(IL_MOV, 2);
    pop();
  }
  push(result);
}

}  // namespace glsl
