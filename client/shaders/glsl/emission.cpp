#include <algorithm>

#include "client/shaders/glsl/generator.h"

namespace glsl {

namespace {

// Reads that take the operand as one whole array reach all its elements.
void noteWhole(const Operand& operand) {
  if (operand.type.isArray && operand.isWhole()) operand.symbol->useAllElements();
}

bool isStorage(const Operand& operand) {
  return operand.symbol && (operand.symbol->freq == FREQ_VARIABLE || operand.symbol->freq == FREQ_GLOBAL);
}

}  // namespace

void CodeGenerator::AddIfConditionOp(ILRelation relation, const Operand& value) {
  // A comparison that was made for this block alone is made by the block.
  if (relation == IL_GT && value.symbol && value.symbol->freq == FREQ_TEMPORARY && !value.negate && !code().empty() &&
      ilOpcodeOf(code().back().token) == IL_SET && code().back().destination.symbol == value.symbol) {
    Instruction& last = code().back();
    last.token = ilOpcodeToken(IL_IFC, ilControlOf(last.token));
    last.destination = {};
    return;
  }
  Instruction instruction{ilOpcodeToken(IL_IFC, relation)};
  instruction.sources[0] = reference(value, sourceModifier(value));
  instruction.sources[1].modifier = ilReplicate(IL_0);
  code().push_back(instruction);
}

Operand CodeGenerator::AddVectorOp(std::uint32_t token, const Operand& destination,
                                   std::initializer_list<Operand> sources) {
  const std::int32_t registers = destination.type.GetRegisterUsed();
  for (std::int32_t r = 0; r < registers; ++r) {
    Instruction instruction{token};
    instruction.destination = reference(destination, destinationModifier(destination), r);
    Reference* to = instruction.sources;
    for (const Operand& source : sources)
      *to++ = reference(source, sourceModifier(source), source.isSingleRegister() ? 0 : r);
    code().push_back(instruction);
  }
  return destination;
}

Operand CodeGenerator::AddScalarOp(std::uint32_t token, const Operand& destination,
                                   std::initializer_list<Operand> sources) {
  for (int i = 0; i < destination.width; ++i) {
    Instruction instruction{token};
    const Operand to = component(destination, i);
    instruction.destination = reference(to, destinationModifier(to));
    Reference* from = instruction.sources;
    for (const Operand& source : sources) {
      const Operand one = component(source, i);
      *from++ = reference(one, sourceModifier(one));
    }
    code().push_back(instruction);
  }
  return destination;
}

Operand CodeGenerator::AddSelectOp(ILRelation relation, std::uint32_t compareValue, const Operand& destination,
                                   const Operand& tested, const Operand& holds, const Operand& fails) {
  return AddVectorOp(ilOpcodeToken(IL_SELECT, relation | compareValue << 6), destination, {tested, holds, fails});
}

void CodeGenerator::move(const Operand& destination, const Operand& source) {
  if (stopped_) return;
  noteWhole(source);
  noteWhole(destination);
  const std::int32_t registers = destination.type.GetRegisterUsed();
  // Component i of the source goes where component i of the destination stands.
  Operand aligned = source;
  aligned.width = 4;
  std::ranges::fill(aligned.select, source.select[0]);
  for (int i = 0; i < destination.width; ++i)
    aligned.select[destination.select[i]] = source.select[std::min<int>(i, source.width - 1)];
  for (std::int32_t r = 0; r < registers; ++r) {
    Instruction instruction{IL_MOV};
    instruction.destination = reference(destination, destinationModifier(destination), r);
    instruction.sources[0] = reference(aligned, sourceModifier(aligned), source.isSingleRegister() ? 0 : r);
    code().push_back(instruction);
  }
}

// SELECT compares with -1.0, 0.0 and 1.0: enough for the indices of four components when 1 is taken off.
struct CodeGenerator::ComponentTest {
  Operand tested;
  int bias;
  std::uint32_t compareValue(int i) const {
    constexpr std::uint32_t values[] = {4, 0, 2};
    return values[i - bias + 1];
  }
};

CodeGenerator::ComponentTest CodeGenerator::componentTest(const Operand& vector) {
  if (vector.width < 4) return {*vector.index, 0};
  return {AddVectorOp(IL_SUB, GetNewTemp(DIMENSION_SCALAR), {*vector.index, constantOperand(IL_1)}), 1};
}

// An index beyond the vector reads, and writes, its last component.
Operand CodeGenerator::ReadOperand(Operand operand) {
  if (!operand.index) return operand;
  const ComponentTest test = componentTest(operand);
  const bool negate = operand.negate;
  operand.negate = false;
  operand.index = nullptr;
  const Operand result = GetNewTemp(DIMENSION_SCALAR);
  Operand others = component(operand, operand.width - 1);
  for (int i = operand.width - 2; i >= 0; --i) {
    AddSelectOp(IL_EQ, test.compareValue(i), result, test.tested, component(operand, i), others);
    others = result;
  }
  others.negate ^= negate;
  return others;
}

void CodeGenerator::AddComponentSelectOp(const Operand& destination, const Operand& source) {
  const ComponentTest test = componentTest(destination);
  Operand vector = destination;
  vector.index = nullptr;
  const int last = vector.width - 1;
  for (int i = 0; i < last; ++i)
    AddSelectOp(IL_EQ, test.compareValue(i), component(vector, i), test.tested, source, component(vector, i));
  AddSelectOp(IL_GT, test.compareValue(last - 1), component(vector, last), test.tested, source,
              component(vector, last));
}

// A temporary that the last instruction has just finished, and that nobody else will read, needs no move: that
// instruction writes the variable instead.
bool CodeGenerator::retarget(const Operand& destination, const Operand& source) {
  if (!source.symbol || source.symbol->freq != FREQ_TEMPORARY || source.negate || source.relativeAddress ||
      code().empty() || !destination.isSingleRegister() || !source.isSingleRegister())
    return false;
  Instruction& last = code().back();
  if (last.destination.symbol != source.symbol || last.destination.offset != source.registerOffset ||
      last.destination.address || source.width != destination.width)
    return false;
  Operand whole = source;
  const bool inPlace = std::ranges::equal(whole.select, operandOn(source.symbol).select);
  if (!inPlace || (last.destination.modifier & 0xFF) != destinationModifier(whole)) return false;
  // A single component may go anywhere, unless the instruction gives each component something else.
  const std::uint32_t opcode = ilOpcodeOf(last.token);
  const bool uneven = opcode == IL_NOISE || opcode == IL_NRM || opcode == IL_REFLECT;
  if (destination.width == 1 ? uneven && destination.select[0] != IL_X
                             : !std::equal(destination.select, destination.select + destination.width, whole.select))
    return false;
  last.destination = reference(destination, destinationModifier(destination) | (last.destination.modifier & ~0xFFu));
  return true;
}

Operand CodeGenerator::assign(const Operand& destination, const Operand& source) {
  ++effects_;
  if (stopped_ || !destination.symbol) return destination;
  if (destination.index)
    AddComponentSelectOp(destination, source);
  else if (!retarget(destination, source))
    move(destination, source);
  return destination;
}

Operand CodeGenerator::Preserve(const Operand& operand, const Mark& at) {
  if (at.effects == effects_ || !isStorage(operand)) return operand;
  const Operand kept = GetNewTemp(operand.type);
  Operand target = kept;
  target.width = operand.width;
  insertAt(at.position, [&] { move(target, operand); });
  return target;
}

CodeGenerator::Pair CodeGenerator::values(TIntermNode* left, TIntermNode* right) {
  const Operand first = Value(left);
  const Mark after = mark();
  const Operand second = Value(right);
  return {Preserve(first, after), second};
}

}  // namespace glsl
