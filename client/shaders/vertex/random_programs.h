// For tests: random vertex programs with well-defined results on every path. Instructions before an operation bring its
// arguments into range (no zero divisor, no logarithm of a negative number).
#pragma once

#include <random>
#include <string>
#include <vector>

#include "client/context/shaders/tokens.h"

class RandomProgram {
 public:
  explicit RandomProgram(std::uint32_t seed) : random_(seed) {}

  std::vector<std::uint32_t> make() {
    tokens_ = {ilVersionToken, ilVertexHeader};
    emit(IL_MOV, {ilDestination(IL_REG_POSITION, 0), source()});
    for (unsigned count = 1 + below(10); count--;) instruction();
    // Makes every result visible.
    for (unsigned i = 0; i < 6; ++i) emit(IL_MOV, {ilDestination(IL_REG_TEXCOORD, i), ilSource(IL_REG_TEMP, i)});
    tokens_.push_back(IL_END);
    return tokens_;
  }

 private:
  unsigned below(unsigned limit) { return static_cast<unsigned>(random_() % limit); }
  bool chance(unsigned percent) { return below(100) < percent; }

  void emit(std::uint32_t opcode, std::initializer_list<ILOperand> operands) {
    tokens_.push_back(opcode);
    for (const ILOperand& o : operands) {
      tokens_.push_back(o.token);
      if (o.token & ilHasModifier) tokens_.push_back(o.modifier);
      if (o.token & ilHasRelative) tokens_.push_back(o.relative);
    }
  }

  std::uint32_t selects() {
    if (chance(40)) return ilIdentitySelect;
    std::uint32_t result = 0;
    for (unsigned i = 0; i < 4; ++i)
      result |= (chance(85) ? below(4) : 4 + below(2)) << 4 * i | (chance(20) ? 8u : 0u) << 4 * i;
    return result;
  }
  ILOperand source(bool exact = false) {
    switch (exact ? 1 + below(2) : below(3)) {
      case 0:
        return ilSource(IL_REG_TEMP, below(6), selects());
      case 1:
        return ilSource(IL_REG_INPUT, below(6), selects());
      default:
        break;
    }
    ILOperand constant = ilSource(IL_REG_CONST, below(9), selects());
    if (chance(15)) {
      // Relative addresses stay within the constants that the program has.
      emit(IL_MOVA, {ilDestination(IL_REG_ADDRESS, 0), ilSource(IL_REG_CONST, 0)});
      constant.token |= ilHasRelative;
      constant.relative = below(4) << ilAddressComponentShift;
    }
    return constant;
  }
  ILOperand matrix() { return ilSource(chance(50) ? IL_REG_CONST : IL_REG_TEMP, below(3)); }

  ILOperand destination() {
    std::uint32_t modifier = ilWriteAll;
    if (chance(40)) {
      modifier = 0;
      for (unsigned i = 0; i < 4; ++i) modifier |= (chance(80) ? IL_WRITE : below(4)) << 2 * i;
    }
    if (chance(15)) modifier |= ilSaturate;
    if (chance(15)) modifier |= (1 + below(6)) << ilScaleShift;
    if (chance(80)) return ilDestination(IL_REG_TEMP, below(6), modifier);
    constexpr ILRegisterType outputs[] = {IL_REG_COLOR, IL_REG_SECONDARY};
    return chance(50) ? ilDestination(outputs[below(2)], below(2), modifier)
                      : ilDestination(IL_REG_TEXCOORD, 6 + below(2), modifier);
  }

  // r6: argument in the range of the next instruction.
  ILOperand inRange() { return ilSource(IL_REG_TEMP, 6); }
  void toPositive() {
    const ILOperand v = source();
    emit(IL_MAD, {ilDestination(IL_REG_TEMP, 6), v, v, ilSource(IL_REG_CONST, 5, ilReplicate(IL_1))});
  }
  void toUnit() { emit(IL_MOV, {ilDestination(IL_REG_TEMP, 6, ilWriteAll | ilSaturate), source()}); }
  void toAngle() {
    toUnit();
    emit(IL_MUL, {ilDestination(IL_REG_TEMP, 6), inRange(), ilSource(IL_REG_CONST, 2, ilReplicate(IL_W))});
  }

  void instruction() {
    constexpr ILOpcode one[] = {IL_ABS, IL_CEIL, IL_FLR, IL_FRC, IL_LIT, IL_MOV, IL_ROUND, IL_SGN, IL_TRUNC, IL_LEN};
    constexpr ILOpcode two[] = {IL_ADD, IL_CRS, IL_DIST, IL_DP3, IL_DP4, IL_DST, IL_MAX, IL_MIN, IL_MUL, IL_SUB};
    constexpr ILOpcode three[] = {IL_CLAMP, IL_DP2ADD, IL_FACEFORWARD, IL_LRP, IL_MAD};
    constexpr ILOpcode ofPositive[] = {IL_RCP, IL_RSQ, IL_SQRT, IL_LOG2, IL_LN, IL_LOGP, IL_NRM};
    constexpr ILOpcode ofUnit[] = {IL_EXP2, IL_EXPE, IL_EXPP, IL_ATAN, IL_ASIN, IL_ACOS, IL_REDUCE};
    constexpr ILOpcode ofAngle[] = {IL_SIN, IL_COS, IL_SINCOS, IL_TAN};
    const std::uint32_t relation = below(6) << 16;
    // Sources first: they may emit instructions of their own.
    // Equality can depend on the last bit of a computed value, so only inputs and constants are compared for it.
    const bool exact = relation >> 16 <= IL_EQ;
    const ILOperand a = source(exact), b = source(exact), c = source(), to = destination();
    switch (below(12)) {
      case 0:
      case 1:
        return emit(one[below(std::size(one))], {to, a});
      case 2:
      case 3:
      case 4:
        return emit(two[below(std::size(two))], {to, a, b});
      case 5:
        return emit(three[below(std::size(three))], {to, a, b, c});
      case 6:
        return emit(IL_SET | relation, {to, a, b});
      case 7:
        return emit(IL_SELECT | relation | below(5) << 22, {to, a, b, c});
      case 8:
        toPositive();
        if (chance(20)) return emit(IL_DIV, {to, a, inRange()});
        if (chance(20)) return emit(IL_POW, {to, inRange(), ilSource(IL_REG_CONST, 6, ilReplicate(below(4)))});
        return emit(ofPositive[below(std::size(ofPositive))], {to, inRange()});
      case 9:
        toUnit();
        return emit(ofUnit[below(std::size(ofUnit))], {to, inRange()});
      case 10:
        toAngle();
        return emit(ofAngle[below(std::size(ofAngle))], {to, inRange()});
      default:
        break;
    }
    switch (below(4)) {
      case 0:
        return emit(IL_DET, {to, matrix()});
      case 1:
        return emit(IL_REFLECT | below(2) << 16, {to, a, b});
      case 2:
        return emit(IL_MMUL | below(5) << 16, {to, a, matrix()});
      default:
        return emit(IL_TRANSPOSE, {ilDestination(IL_REG_TEMP, below(3), to.writeModifier()), matrix()});
    }
  }

  std::mt19937 random_;
  std::vector<std::uint32_t> tokens_;
};
