#include "client/context/shaders/varying_sets.h"

#include "client/context/context.h"
#include "client/context/shaders/tokens.h"
#include "client/state/fog_factor.h"
#include "client/state/stages.h"

VaryingUse varyingUse(std::span<const std::uint32_t> program) {
  VaryingUse use;
  if (program.size() < ilFirstInstruction) return use;
  const bool fragment = ilProgramKind(program[1]) != 0;
  const auto note = [&](const ILOperand& operand, std::uint32_t last = 0, bool declares = false) {
    const std::uint32_t number = operand.number();
    switch (operand.type()) {
      case IL_REG_TEXCOORD:
        for (std::uint32_t i = number; i <= number + last && i < maxTextureSets; ++i)
          use.named |= static_cast<std::uint8_t>(1u << i);
        break;
      case IL_REG_GENERIC:
        for (std::uint32_t i = number; i <= number + last && i < maxGenericVaryings; ++i)
          use.generics |= static_cast<std::uint16_t>(1u << i);
        break;
      case IL_REG_FOG:
        use.fog |= fragment;
        break;
      case IL_REG_POINT_SIZE:
        use.pointSize |= !fragment;
        break;
      case IL_REG_WINDOW_POS:
        use.position |= fragment;
        for (unsigned lane = 0; !declares && lane < 4; ++lane)
          use.positionZ |= fragment && ilSelectOf(operand.sourceModifier(), lane) == IL_Z;
        break;
      default:
        break;
    }
  };
  ILInstruction instruction;
  for (std::uint32_t at = ilFirstInstruction; at && at < program.size();) {
    at = ilReadInstruction(program, at, instruction);
    const std::uint32_t opcode = instruction.opcode();
    if (!at || opcode == IL_END) break;
    const ILFormParts& parts = ilFormParts[static_cast<unsigned>(instruction.form)];
    if (fragment) {
      if (opcode == IL_DCL) note(instruction.dst, 0, true);
      const std::uint32_t last = opcode == IL_DET || opcode == IL_TRANSPOSE || opcode == IL_MMUL ? 3 : 0;
      for (unsigned i = 0; i < parts.sources; ++i) note(instruction.src[i], i + 1u == parts.sources ? last : 0);
    } else if (parts.destinations && opcode != IL_DCL && instruction.dst.writeModifier() & 0xFF) {
      note(instruction.dst, opcode == IL_TRANSPOSE ? 3 : 0);
    }
  }
  return use;
}

VaryingSets assignVaryingSets(const VaryingUse& use, unsigned setCount) {
  VaryingSets sets;
  unsigned next = 0;
  const auto take = [&]() -> std::int8_t {
    while (next < setCount && use.named >> next & 1) ++next;
    if (next >= setCount) {
      sets.fits = false;
      return -1;
    }
    return static_cast<std::int8_t>(next++);
  };
  if (use.fog) sets.fog = take();
  if (use.position) sets.position = take();
  for (unsigned i = 0; i < maxGenericVaryings; ++i)
    if (use.generics >> i & 1) sets.generic[i] = take();
  return sets;
}

VaryingRouting varyingRouting(const ContextRecord* ctx) {
  const bool fog = fragmentsReadFogCoordinate(ctx);
  const bool fixedFog = ctx->attribs.enables.flags[ENABLE_FOG_IN_EFFECT];
  const bool position = fragmentsReadPosition(ctx);
  const auto fixedSet = static_cast<std::int8_t>(fixedFog ? ownFogSet(ctx) : -1);
  return {.fog = fog || fixedFog,
          .fogSet = fog ? ctx->vertexPrograms.fogSet : fixedSet,
          .position = position,
          .positionSet = ctx->vertexPrograms.positionSet};
}
