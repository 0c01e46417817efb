// Random fragment programs for tests, which combine instructions, modifiers, masks and registers. The caller adds the
// declarations. Discontinuous functions and comparisons get only inputs and constants, because computed values differ
// by rounding between interpreter and chip.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <random>
#include <vector>

#include "client/context/shaders/tokens.h"

class RandomFragment {
 public:
  explicit RandomFragment(std::uint32_t seed) : random_(seed) {}

  // One element per instruction, so that a failing program can be reduced.
  std::vector<std::vector<std::uint32_t>> make() {
    for (unsigned count = 1 + below(10); count--;) instruction();
    for (unsigned i = 0; i < 4; ++i) emit(IL_MOV, {ilDestination(IL_REG_COLOR_OUT, i), ilSource(IL_REG_TEMP, i)});
    return std::move(lines_);
  }

 private:
  unsigned below(unsigned limit) { return static_cast<unsigned>(random_() % limit); }
  bool chance(unsigned percent) { return below(100) < percent; }

  void emit(std::uint32_t opcode, std::initializer_list<ILOperand> operands) {
    std::vector<std::uint32_t>& line = lines_.emplace_back();
    line.push_back(opcode);
    for (const ILOperand& o : operands) {
      line.push_back(o.token);
      if (o.token & ilHasModifier) line.push_back(o.modifier);
    }
  }

  std::uint32_t modifier(bool exact) {
    if (chance(40)) return ilIdentitySelect;
    std::uint32_t result = 0;
    const bool replicated = chance(30);
    const unsigned one = below(4);
    for (unsigned i = 0; i < 4; ++i)
      result |= (replicated ? one : chance(85) ? below(4) : 4 + below(2)) << 4 * i | (chance(20) ? 8u : 0u) << 4 * i;
    if (chance(15)) result |= ilComplement;
    if (chance(15)) result |= ilBias;
    if (chance(15)) result |= ilDouble;
    if (chance(15)) result |= ilAbsolute;
    if (exact && chance(10)) result |= ilSign;
    return result;
  }
  ILOperand exactSource() {
    const unsigned number = below(4);
    return chance(50) ? ilSource(IL_REG_TEXCOORD, number, modifier(true))
                      : ilSource(IL_REG_CONST, number, modifier(true));
  }
  ILOperand source() { return chance(60) ? ilSource(IL_REG_TEMP, below(5), modifier(false)) : exactSource(); }

  ILOperand destination() {
    std::uint32_t modifier = ilWriteAll;
    if (chance(40)) {
      modifier = 0;
      for (unsigned i = 0; i < 4; ++i) modifier |= (chance(80) ? IL_WRITE : below(4)) << 2 * i;
    }
    if (chance(15)) modifier |= ilSaturate;
    if (chance(15)) modifier |= (1 + below(6)) << ilScaleShift;
    return ilDestination(IL_REG_TEMP, below(5), modifier);
  }

  // Emits r6 = v * v + 1, an argument that is at least 1.
  ILOperand positive() {
    const ILOperand v = source();
    emit(IL_MAD, {ilDestination(IL_REG_TEMP, 6), v, v, ilSource(IL_REG_CONST, 5, ilReplicate(IL_1))});
    return ilSource(IL_REG_TEMP, 6);
  }

  void instruction() {
    constexpr ILOpcode smooth1[] = {IL_MOV, IL_ABS},
                       smooth2[] = {IL_ADD, IL_MUL, IL_SUB, IL_MAX, IL_MIN, IL_DP3, IL_DP4, IL_DST, IL_CRS, IL_REFLECT};
    constexpr ILOpcode smooth3[] = {IL_MAD, IL_LRP, IL_CLAMP, IL_DP2ADD};
    constexpr ILOpcode jumping1[] = {IL_FLR, IL_CEIL, IL_FRC, IL_ROUND, IL_TRUNC, IL_SGN};
    constexpr ILOpcode ofPositive[] = {IL_RCP, IL_RSQ, IL_SQRT, IL_LOG2, IL_LN, IL_LEN, IL_NRM};
    const ILOperand to = destination();
    switch (below(16)) {
      case 0:
        return emit(smooth1[below(std::size(smooth1))], {to, source()});
      case 1:
      case 2:
      case 3:
        return emit(smooth2[below(std::size(smooth2))], {to, source(), source()});
      case 4:
      case 5:
        return emit(smooth3[below(std::size(smooth3))], {to, source(), source(), source()});
      case 6:
        return emit(jumping1[below(std::size(jumping1))], {to, exactSource()});
      case 7:
        return emit(IL_SET | below(6) << 16, {to, exactSource(), exactSource()});
      case 8:
        if (chance(30)) return emit(IL_CMOV, {to, exactSource(), source()});
        return emit(IL_SELECT | below(6) << 16 | below(5) << 22, {to, exactSource(), source(), source()});
      case 9:
        return emit(ofPositive[below(std::size(ofPositive))], {to, positive()});
      case 10: {
        // Determinants of computed matrices are mostly rounding errors.
        const ILOperand into = ilDestination(IL_REG_TEMP, below(2), to.writeModifier());
        if (chance(50)) return emit(IL_DET, {into, ilSource(IL_REG_CONST, below(3))});
        return emit(IL_TRANSPOSE, {into, ilSource(chance(50) ? IL_REG_CONST : IL_REG_TEMP, below(3))});
      }
      case 11: {
        const ILOperand doubled = source();
        return emit(IL_ADD, {to, doubled, doubled});
      }
      case 12: {  // as at the start of a reflection
        const ILOperand single = ilSource(IL_REG_TEMP, below(5), ilReplicate(ILSelect(below(4))));
        return emit(IL_ADD, {to, single, single});
      }
      default:
        break;
    }
    // Dependent texture reads soon exceed the chip's levels, and such programs test nothing.
    const unsigned unit = below(4);
    if (samples_++ >= 6) return emit(IL_MOV, {to, source()});
    if (chance(30)) return emit(IL_TEXLOD | unit << 16, {to, source(), exactSource()});
    emit(IL_TEX | unit << 16, {to, source()});
  }

  std::mt19937 random_;
  std::vector<std::vector<std::uint32_t>> lines_;
  unsigned samples_ = 0;
};
