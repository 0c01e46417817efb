// Constructors take values apart and put the components together again, with as few moves as there are registers that
// they come from.
#include <algorithm>
#include <bit>

#include "client/shaders/glsl/generator.h"

using namespace glslang;

namespace glsl {

namespace {

bool isLiteral(const Operand& component) {
  return component.symbol && component.symbol->freq == FREQ_LITERAL && !component.relativeAddress;
}

float literalValue(const Operand& c) {
  const std::uint8_t select = c.select[0];
  const float value = select == IL_0 ? 0.0f
                      : select == IL_1
                          ? 1.0f
                          : std::bit_cast<float>(c.symbol->values[static_cast<std::size_t>(c.registerOffset)][select]);
  return c.negate ? -value : value;
}

// One instruction can read both.
bool sameRegister(const Operand& a, const Operand& b) {
  return a.symbol == b.symbol && a.registerOffset == b.registerOffset && a.relativeAddress == b.relativeAddress &&
         a.negate == b.negate;
}
// 0.0 and 1.0 can be selected along with any register.
bool isFree(const Operand& c) { return !c.symbol && !c.negate; }

}  // namespace

// A matrix counts as the components of its columns.
void CodeGenerator::appendComponents(const Operand& value, std::size_t limit, std::vector<Operand>& components) {
  const int registers = isMatrix(value.type.dimension) ? componentsOf(value.type.dimension) : 1;
  for (int r = 0; r < registers; ++r) {
    Operand from = value;
    from.registerOffset += r;
    for (int i = 0; i < value.width && components.size() < limit; ++i) components.push_back(component(from, i));
  }
}

// Literals of one register become one literal; 0.0 and 1.0 need none.
void CodeGenerator::FoldConstants(std::span<Operand> components) {
  Words numbers = {};
  bool hasNumbers = false;
  for (std::size_t i = 0; i < components.size(); ++i) {
    Operand& c = components[i];
    if (!isLiteral(c)) continue;
    const float value = literalValue(c);
    if (value == 1 || std::bit_cast<std::uint32_t>(value) == 0) {
      c = constantOperand(value == 1 ? IL_1 : IL_0);
      continue;
    }
    numbers[i] = std::bit_cast<std::uint32_t>(value);
    hasNumbers = true;
  }
  if (hasNumbers) {
    Symbol* const all = newSymbol(FREQ_LITERAL, {DIMENSION_VEC4});
    all->values = {numbers};
    for (std::size_t i = 0; i < components.size(); ++i)
      if (isLiteral(components[i])) components[i] = component(operandOn(all), static_cast<int>(i));
  }
}

// Puts up to four components into one register: into `destination`, or where they happen to stand together already.
Operand CodeGenerator::gather(const Operand* destination, std::span<Operand> components) {
  FoldConstants(components);
  const SymbolType type = {static_cast<SymbolDimension>(components.size() - 1)};
  Operand target;
  bool done[4] = {};
  for (std::size_t first = 0; first < components.size(); ++first) {
    if (done[first] ||
        (isFree(components[first]) && std::ranges::any_of(components, [](const Operand& c) { return !isFree(c); })))
      continue;
    Operand source = components[first];
    std::uint8_t lanes[4];
    source.width = 0;
    for (std::size_t i = 0; i < components.size(); ++i) {
      const bool joins = sameRegister(components[i], components[first]) || (isFree(components[i]) && !source.negate);
      if (done[i] || !joins) continue;
      done[i] = true;
      lanes[source.width] = static_cast<std::uint8_t>(i);
      source.select[source.width++] = components[i].select[0];
    }
    source.type = {static_cast<SymbolDimension>(source.width - 1)};
    if (!destination && source.width == components.size()) return source;
    if (!target.width) target = destination ? *destination : GetNewTemp(type);
    Operand part = target;
    part.type = source.type;
    part.width = source.width;
    std::copy_n(lanes, source.width, part.select);
    move(part, source);
  }
  // Free components beside none but negated ones.
  for (std::size_t i = 0; i < components.size(); ++i)
    if (!done[i]) move(component(target, static_cast<int>(i)), components[i]);
  return target;
}

Operand CodeGenerator::constructStruct(TIntermAggregate* node) {
  const Operand result = GetNewTemp(node);
  const TTypeList& members = *node->getType().getStruct();
  const std::vector<Operand> values = arguments(node);
  for (std::size_t i = 0; i < values.size() && !stopped_; ++i) {
    Operand member = result;
    member.type = GetTypeFromTType(*members[i].type);
    member.width = static_cast<std::uint8_t>(componentsOf(member.type.dimension));
    member.registerOffset = GetStructRegisterUsed(members, static_cast<int>(i));
    move(member, values[i]);
  }
  return result;
}

Operand CodeGenerator::Construct(TIntermAggregate* node) {
  const SymbolType type = GetTypeFromNode(node);
  const std::vector<Operand> values = arguments(node);
  if (stopped_ || values.empty()) return placeholder(node);
  const int rows = componentsOf(type.dimension), columns = isMatrix(type.dimension) ? rows : 1;
  const std::size_t limit = static_cast<std::size_t>(rows * columns);

  std::vector<Operand> components;
  if (values.size() == 1 && values[0].width == 1 && !isMatrix(values[0].type.dimension)) {
    for (std::size_t i = 0; i < limit; ++i) {
      const bool offDiagonal = columns > 1 && i % static_cast<std::size_t>(rows + 1) != 0;
      components.push_back(offDiagonal ? constantOperand(IL_0) : values[0]);
    }
  } else {
    for (const Operand& value : values) appendComponents(value, limit, components);
  }
  if (components.size() < limit) {
    internalError("Only 1-float, n-vector, and n^2 floats matrix constructors are supported.");
    return placeholder(node);
  }
  return columns == 1 ? gather(nullptr, components) : ConstructMatrix(type, components);
}

Operand CodeGenerator::ConstructMatrix(const SymbolType& type, std::span<Operand> components) {
  const Operand matrix = GetNewTemp(type);
  const int rows = componentsOf(type.dimension);
  for (int i = 0; i < rows; ++i) {
    const Operand column = GetSubElement(matrix, i);
    gather(&column, components.subspan(static_cast<std::size_t>(i * rows), static_cast<std::size_t>(rows)));
  }
  return matrix;
}

}  // namespace glsl
