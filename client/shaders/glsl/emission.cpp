#include "client/shaders/glsl/emission.h"

namespace glsl {

namespace {

std::uint32_t destinationModifier(const Operand& destination) {
  std::uint32_t mask = 0;
  for (int c = 0; c < 4; ++c) mask |= static_cast<std::uint32_t>(destination.select(c) != SWIZ_NONE) << c;
  return ilWriteMask(mask) | (destination.swizzle & swizzleSaturate ? ilSaturate : 0);
}

void appendOperand(Tokens& code, const Operand& operand, std::int32_t registerIndex, std::uint32_t modifier,
                   int addressComponent) {
  const std::uint32_t relative = operand.relativeAddress ? ilHasRelative : 0;
  const Symbol* const symbol = operand.symbol;
  const std::int32_t number = symbol ? symbol->GetRegId() + operand.registerOffset() + registerIndex : 0;
  code.push_back(ilRegister(symbol ? symbol->GetRegType() : IL_REG_TEMP, static_cast<std::uint32_t>(number)) |
                 ilHasModifier | relative);
  code.push_back(modifier);
  if (relative) code.push_back(static_cast<std::uint32_t>(addressComponent) << ilAddressComponentShift);
}

bool hasOneRegister(const Operand& operand) { return !operand.symbol || operand.symbol->GetRegisterUsed() == 1; }

}  // namespace

std::uint32_t sourceModifier(const Operand& source) {
  std::uint32_t modifier =
      (source.swizzle & swizzleNegate ? ilNegateAll : 0) | (source.swizzle & swizzleInvert ? ilComplement : 0);
  Swiz last = SWIZ_NONE;
  for (int c = 0; c < 4; ++c) {
    if (source.select(c) != SWIZ_NONE) last = source.select(c);
    modifier |= GetSwizzle(last) << 4 * c;
  }
  return modifier;
}

void appendRelativeAddressSetup(Tokens& code, const Operand& dst, std::span<const Operand> srcs, int (&components)[4]) {
  int next = 0;
  const auto load = [&](const Operand& operand, int& component) {
    if (!operand.relativeAddress) return;
    component = next++;
    code.insert(code.end(), {IL_MOVA, ilRegister(IL_REG_ADDRESS, 0) | ilHasModifier, ilWriteMask(1u << component),
                             ilRegister(IL_REG_TEMP, static_cast<std::uint32_t>(operand.relativeAddress->GetRegId())) |
                                 ilHasModifier,
                             ilReplicate(IL_X)});
  };
  load(dst, components[0]);
  for (std::size_t s = 0; s < srcs.size(); ++s) load(srcs[s], components[1 + s]);
}

void appendSimpleOpCode(Tokens& code, std::uint32_t op, const Operand& dst, std::span<const Operand> srcs,
                        const Operand* indexConstant, bool writeDst) {
  int components[4] = {};
  appendRelativeAddressSetup(code, dst, srcs, components);
  const auto instruction = [&](std::int32_t r, std::uint32_t modifier) {
    code.push_back(op);
    if (writeDst) appendOperand(code, dst, r, modifier, components[0]);
    for (std::size_t s = 0; s < srcs.size(); ++s)
      appendOperand(code, srcs[s], hasOneRegister(srcs[s]) ? 0 : r, sourceModifier(srcs[s]), components[1 + s]);
  };
  if (!dst.indexSymbol) {
    const std::int32_t registers = dst.symbol ? dst.symbol->GetRegisterUsed() : 1;
    for (std::int32_t r = 0; r < registers; ++r) instruction(r, destinationModifier(dst));
    return;
  }

  // One branch per component; an index beyond them writes the last one.
  const int last = dst.GetVectorDimension() - 1;
  Operand index = operandOn(dst.indexSymbol);
  index.swizzle = dst.indexSwizzle;
  for (int i = 0; i <= last; ++i) {
    if (i < last) {
      const Operand compared[] = {index, replicated(*indexConstant, i)};
      appendSimpleOpCode(code, ilOpcodeToken(IL_IFC, IL_EQ), {}, compared, nullptr, false);
    }
    instruction(0, ilWriteMask(1u << (dst.select(i) - 1)));
    if (i < last) code.push_back(IL_ELSE);
  }
  for (int i = 0; i < last; ++i) code.push_back(IL_ENDIF);
}

}  // namespace glsl
