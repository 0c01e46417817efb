#include "client/shaders/fragment/flow/ilmp_program.h"

#include <algorithm>
#include <cassert>

#include "client/context/shaders/component_wise.h"

namespace {

constexpr std::uint32_t everything = 15;

template <std::size_t count>
bool isOneOf(const std::uint32_t (&opcodes)[count], std::uint32_t opcode) {
  return std::ranges::find(opcodes, opcode) != std::end(opcodes);
}

constexpr std::uint32_t refused[] = {
    IL_CMOV, IL_COLORCLAMP, IL_INDEXRANGE, IL_DEFAULT, IL_OP23,   IL_OP24,     IL_OP27,      IL_DEFB,     IL_DET,
    IL_DST,  IL_IF,         IL_OP54,       IL_OP66,    IL_OP67,   IL_MMUL,     IL_MOVA,      IL_DATA,     IL_OP80,
    IL_OP95, IL_OP96,       IL_OP97,       IL_OP100,   IL_CALLNZ, IL_CONTINUE, IL_CONTINUEC, IL_TRANSPOSE};

// Is the register's number known once loops are unrolled?
bool isSingleRegister(const ILOperand& o) {
  const bool exists = (o.type() < IL_REG_FILE6 || o.type() > 12) && o.type() <= IL_REG_DEPTH_OUT;
  return exists && (!o.isRelative() || o.relative & ilLoopRelative);
}

void append(std::vector<std::uint32_t>& tokens, const ILOperand& operand) {
  tokens.push_back(operand.token);
  if (operand.token & ilHasModifier) tokens.push_back(operand.modifier);
}

}  // namespace

bool MPError(MPErrorCode code) {
  asm volatile("" : : "r"(code));  // keeps the function from being optimised away, so that a breakpoint can be set here
  return false;
}

ILMPInstruction ilmpMake(ILOpcode opcode, std::uint32_t control, const ILOperand& to,
                         std::initializer_list<ILOperand> from) {
  ILMPInstruction instruction;
  instruction.token = ilOpcodeToken(opcode, control);
  instruction.form = ilForm(opcode);
  instruction.dst = to;
  std::ranges::copy(from, instruction.src);
  return instruction;
}

bool ILMPInstruction::isDeclaration() const {
  return opcode() == IL_DCL || opcode() == IL_DCLSAMPLER || opcode() == IL_DCLINPUT || opcode() == IL_DEF;
}

std::uint32_t ILMPDestination::GetWriteMask() const {
  std::uint32_t mask = 0;
  for (unsigned c = 0; c < 4; ++c)
    if (ilWriteControl(writeModifier(), c) != IL_KEEP) mask |= 1u << c;
  return mask;
}

void ILMPSource::Link(std::span<ILMPInstruction> program, std::int32_t by, std::int32_t reader) {
  producer = by;
  program[static_cast<std::size_t>(by)].addReader(reader);
}
void ILMPInstruction::addReader(std::int32_t reader) { references += std::exchange(lastReader, reader) != reader; }

bool ILMPSource::ActuallyRead() const {
  for (unsigned c = 0; c < 4; ++c)
    if (ilSelectOf(sourceModifier(), c) < 4) return true;
  return false;
}

std::uint32_t ILMPInstruction::componentsRead(unsigned source) const {
  if (!src[source].ActuallyRead()) return 0;
  const std::uint32_t modifier = src[source].sourceModifier();
  // The divide modifier also reads the divisor.
  if (modifier >> ilDivideShift & 7) return everything;
  const std::uint32_t used = __TavikFSIsComponentWise(opcode()) ? dst.GetWriteMask() : everything;
  std::uint32_t mask = 0;
  for (unsigned c = 0; c < 4; ++c)
    if (const std::uint32_t select = ilSelectOf(modifier, c); used >> c & 1 && select < 4) mask |= 1u << select;
  return mask;
}

bool ILMPInstruction::NonLinearInstruction() const {
  constexpr std::uint32_t flow[] = {IL_BREAK,   IL_BREAKC, IL_CALL, IL_ELSE, IL_ENDIF, IL_ENDLOOP,
                                    IL_ENDMAIN, IL_FUNC,   IL_IFC,  IL_LOOP, IL_RET};
  return isOneOf(flow, opcode());
}

std::uint32_t ILMPInstruction::Parse(std::span<const std::uint32_t> tokens, std::uint32_t at) {
  ILInstruction read;
  at = ilReadInstruction(tokens, at, read);
  if (!at || isOneOf(refused, read.opcode())) return MPError(MP_INSTRUCTION);
  *this = {};
  token = read.token;
  form = read.form;
  if (parts().destinations && !ParseDestination(read.dst)) return 0;
  for (unsigned i = 0; i < parts().sources; ++i)
    if (!ParseSource(i, read.src[i])) return 0;
  if (parts().label) ParseLabel(read.label);
  ParseConstant(read.literal);
  if (parts().block) ParseComment();
  return at;
}

bool ILMPInstruction::ParseDestination(const ILOperand& operand) {
  dst = operand;
  return isSingleRegister(operand) || MPError(MP_DESTINATION);
}

bool ILMPInstruction::ParseSource(unsigned index, const ILOperand& operand) {
  src[index] = operand;
  return isSingleRegister(operand) || MPError(MP_SOURCE);
}

void ILMPInstruction::ParseConstant(const std::uint32_t (&words)[4]) { std::ranges::copy(words, literal); }

// Comments are dropped: the instruction becomes a NOP.
void ILMPInstruction::ParseComment() {
  token = IL_NOP;
  form = ilForm(IL_NOP);
}

void ILMPInstruction::Write(std::vector<std::uint32_t>& tokens) const {
  tokens.push_back(token);
  if (parts().destinations) append(tokens, dst);
  for (const ILOperand& source : sources()) append(tokens, source);
  tokens.insert(tokens.end(), literal, literal + parts().literals);
  if (opcode() == IL_DCLINPUT && token >> 31) tokens.push_back(literal[0]);
}

void ILMPInstruction::UpdateDistinctChildren() {
  childCount = 0;
  const auto add = [this](std::int32_t child) {
    if (child != ilmpNone && std::find(children, children + childCount, child) == children + childCount)
      children[childCount++] = child;
  };
  add(previousWriter);
  for (const ILMPSource& source : sources()) add(source.producer);
}

void ILMPInstruction::DebugPrint() const { assert(!NonLinearInstruction()); }

std::size_t ILMPIndex::find(std::uint32_t key) const {
  const auto found = std::ranges::find(pairs_, key, &std::pair<std::uint32_t, std::size_t>::first);
  return found == pairs_.end() ? none : found->second;
}

bool ILMPProgram::ParseILStream(std::span<const std::uint32_t> tokens) {
  if (tokens.size() < ilFirstInstruction || tokens[0] != ilVersionToken) return MPError(MP_VERSION);
  if ((tokens[1] & 0xFFFF) != 0x0102) return MPError(MP_HEADER);
  kind = tokens[1];
  ILMPInstruction instruction;
  std::uint32_t at = ilFirstInstruction;
  do {
    at = instruction.Parse(tokens, at);
    if (!at || (instruction.opcode() != IL_NOP && !AddNewInstruction(instruction))) return false;
  } while (instruction.opcode() != IL_END);
  return true;
}

bool ILMPProgram::WriteILStream(std::vector<std::uint32_t>& tokens) const {
  tokens = {ilVersionToken, kind};
  for (const ILMPInstruction& instruction : instructions) {
    instruction.Write(tokens);
    if (tokens.size() > ilmpTokenLimit) return MPError(MP_TOO_LONG);
  }
  return true;
}

bool ILMPProgram::AddNewInstruction(const ILMPInstruction& instruction) {
  if (instructions.size() == ilmpTokenLimit) return MPError(MP_TOO_LONG);
  if (instruction.opcode() == IL_FUNC) functions.append(instruction.label & 0xFFFF, instructions.size());
  if (instruction.opcode() == IL_DEF) definitions.append(ilmpRegister(instruction.dst), instructions.size());
  instructions.push_back(instruction);
  return true;
}

void ILMPProgram::DebugLinearShader() const { std::ranges::for_each(instructions, &ILMPInstruction::DebugPrint); }

std::uint32_t ILMPProgram::FindTemporaryRegions() const {
  std::uint32_t next = 0;
  const auto count = [&next](const ILOperand& o) {
    if (o.type() == IL_REG_TEMP) next = std::max(next, o.number() + 1);
  };
  for (const ILMPInstruction& i : instructions) {
    if (i.parts().destinations) count(i.dst);
    std::ranges::for_each(i.sources(), count);
  }
  return next;
}
