// Decoder for IL instructions. All code that reads programs uses it.
#include "client/context/shaders/tokens.h"

std::uint32_t ilReadInstruction(std::span<const std::uint32_t> program, std::uint32_t at, ILInstruction& instruction) {
  instruction = {};
  const auto end = static_cast<std::uint32_t>(program.size());
  bool whole = true;
  const auto take = [&]() -> std::uint32_t {
    if (at < end) return program[at++];
    whole = false;
    return 0;
  };
  const auto takeOperand = [&](ILOperand& operand) {
    operand.token = take();
    if (operand.token & ilHasModifier) operand.modifier = take();
    if (operand.token & ilHasRelative) operand.relative = take();
  };

  instruction.token = take();
  instruction.form = ilForm(instruction.opcode());
  if (instruction.form == ILForm::Invalid) return 0;
  const ILFormParts& parts = ilFormParts[static_cast<unsigned>(instruction.form)];
  if (parts.destinations) takeOperand(instruction.dst);
  for (unsigned i = 0; i < parts.sources; ++i) takeOperand(instruction.src[i]);
  for (unsigned i = 0; i < parts.literals; ++i) instruction.literal[i] = take();
  if (parts.label) instruction.label = take() & 0xFFFF;
  if (parts.block) {
    instruction.blockLength = take() & 0xFFFF;
    instruction.blockAt = at;
    if (instruction.blockLength > end - at) return 0;
    at += instruction.blockLength;
  }
  // Input declarations with bit 31 have one more token.
  if (instruction.opcode() == IL_DCLINPUT && instruction.token >> 31) instruction.literal[0] = take();
  return whole ? at : 0;
}
