// Expansions of IL instructions into ALU pairs, written as short programs:
//
//   "t1 = dp4 a a; t1 = rsq t1.w; D = rcp t1.w"
//
// D is the destination, a b c the sources, a1 a2 a3 the registers after a, t1 to t4 scratch registers, K... the
// constants named below, k the reference value of SELECT, 0 1 h the constants zero, one and one half. {1-t1}, {1-2t1},
// {a+b} and {b-a} are results of the presubtract unit, which reads registers without modifiers; each pair has only one.
//
// An operation sets both halves of its pair. Component-wise operations run in both halves, dot products in the RGB
// half, scalar functions in the alpha half; the other half copies the result. A slash separates halves that differ.
// "*2" doubles the result. An argument has one component for all channels, or three for RGB; components of a b c are
// those after the program's own swizzle.
#pragma once

#include <cstdint>
#include <string_view>

#include "client/context/shaders/compiled.h"
#include "client/context/shaders/neutral.h"

enum class PairBase : std::uint8_t { Nothing, A, B, C, Scratch, Result, Derived, Reference, Zero, One, Half, Presub };

struct PairArgument {
  PairBase base = PairBase::Nothing;
  std::uint8_t index = 0;  // row of a matrix, number of a scratch register, or DerivedConstant
  std::uint8_t lanes[4] = {0, 1, 2, 3};
  bool negate = false, absolute = false;
};

struct PairHalf {
  PairBase destination = PairBase::Nothing;  // Scratch or Result
  std::uint8_t index = 0;
  std::uint8_t operation = 0;
  std::uint8_t scale = 0;
  PairArgument arguments[3];
};

// Which channels of `mask` are written. Text: all of a scratch register, those with IL_WRITE of the destination.
// Zeroed, Oned: those that the destination forces to 0 or 1. Touched: all but those that it keeps.
enum class PairMask : std::uint8_t { Text, Zeroed, Oned, Touched };
// Does the pair apply the instruction's clamp and scale? Results: if it writes the destination.
enum class PairFinish : std::uint8_t { Results, This, Never };

struct Pair {
  PairHalf rgb, alpha;
  std::uint8_t mask = 15;
  PairMask maskKind = PairMask::Text;
  PairFinish finish = PairFinish::Results;
  std::uint8_t presub = 0;
  PairArgument presubOperands[2];
};

struct PairSequence {
  Pair pairs[12];
  std::uint8_t count = 0;
  std::uint8_t scratch = 0;   // one bit per scratch register that it uses
  std::uint16_t derived = 0;  // one bit per DerivedConstant that it reads
};

namespace pair_text {

enum class Form : std::uint8_t { Componentwise, Dot, Scalar };
struct Operation {
  std::string_view name;
  Form form;
  std::uint8_t rgb, alpha;
};
inline constexpr Operation operations[] = {
    {"mad", Form::Componentwise, NEUTRAL_RGB_MAD, NEUTRAL_ALPHA_MAD},
    {"min", Form::Componentwise, NEUTRAL_RGB_MIN, NEUTRAL_ALPHA_MIN},
    {"max", Form::Componentwise, NEUTRAL_RGB_MAX, NEUTRAL_ALPHA_MAX},
    {"cnd", Form::Componentwise, NEUTRAL_RGB_CND, NEUTRAL_ALPHA_CND},
    {"cmp", Form::Componentwise, NEUTRAL_RGB_CMP, NEUTRAL_ALPHA_CMP},
    {"frc", Form::Componentwise, NEUTRAL_RGB_FRC, NEUTRAL_ALPHA_FRC},
    {"dp3", Form::Dot, NEUTRAL_RGB_DP3, NEUTRAL_ALPHA_DP},
    {"dp4", Form::Dot, NEUTRAL_RGB_DP4, NEUTRAL_ALPHA_DP},
    {"d2a", Form::Dot, NEUTRAL_RGB_D2A, NEUTRAL_ALPHA_DP},
    {"ex2", Form::Scalar, NEUTRAL_RGB_REP, NEUTRAL_ALPHA_EX2},
    {"ln2", Form::Scalar, NEUTRAL_RGB_REP, NEUTRAL_ALPHA_LN2},
    {"rcp", Form::Scalar, NEUTRAL_RGB_REP, NEUTRAL_ALPHA_RCP},
    {"rsq", Form::Scalar, NEUTRAL_RGB_REP, NEUTRAL_ALPHA_RSQ},
};

struct ConstantName {
  std::string_view name;
  DerivedConstant constant;
};
inline constexpr ConstantName constants[] = {
    {"Kexp", DERIVED_EXP_LOG},  {"Ksin", DERIVED_SIN_COS_1},   {"Kcos", DERIVED_SIN_COS_2},
    {"Kasn", DERIVED_ARC_SINE}, {"Katn", DERIVED_ARC_TANGENT}, {"Kone", DERIVED_ONE_MINUS_ONE},
    {"Klit", DERIVED_LIGHTING},
};

// Compile-time only: an error in a text fails the build.
struct Parser {
  std::string_view rest;

  consteval void require(bool good) {
    if (!good) throw "bad pair text";
  }
  consteval void skipSpace() {
    while (!rest.empty() && rest.front() == ' ') rest.remove_prefix(1);
  }
  consteval bool accept(std::string_view text) {
    if (!rest.starts_with(text)) return false;
    rest.remove_prefix(text.size());
    return true;
  }
  consteval std::uint8_t number() {
    std::uint8_t value = 0;
    while (!rest.empty() && rest.front() >= '0' && rest.front() <= '9') {
      value = static_cast<std::uint8_t>(value * 10 + rest.front() - '0');
      rest.remove_prefix(1);
    }
    return value;
  }
  consteval unsigned lane() {
    const std::size_t found = rest.empty() ? std::string_view::npos : std::string_view("xyzw").find(rest.front());
    if (found == std::string_view::npos) return 4;
    rest.remove_prefix(1);
    return static_cast<unsigned>(found);
  }

  consteval PairArgument operand() {
    PairArgument result;
    for (const ConstantName& known : constants)
      if (accept(known.name)) {
        result.base = PairBase::Derived;
        result.index = known.constant;
        return result;
      }
    constexpr std::string_view names = "abctDk01h";
    constexpr PairBase bases[] = {PairBase::A,       PairBase::B,      PairBase::C,
                                  PairBase::Scratch, PairBase::Result, PairBase::Reference,
                                  PairBase::Zero,    PairBase::One,    PairBase::Half};
    const std::size_t found = rest.empty() ? std::string_view::npos : names.find(rest.front());
    require(found != std::string_view::npos);
    rest.remove_prefix(1);
    result.base = bases[found];
    if (found < 5) result.index = number();
    if (result.base == PairBase::Scratch) {
      require(result.index >= 1 && result.index <= 4);
      --result.index;
    }
    return result;
  }

  consteval PairArgument presubtract(Pair& pair) {
    if (accept("1-2")) {
      pair.presub = NEUTRAL_1_MINUS_2A;
      pair.presubOperands[0] = operand();
    } else if (accept("1-")) {
      pair.presub = NEUTRAL_1_MINUS_A;
      pair.presubOperands[0] = operand();
    } else {
      const PairArgument first = operand();
      const bool minus = accept("-");
      require(minus || accept("+"));
      const PairArgument second = operand();
      pair.presub = minus ? NEUTRAL_B_MINUS_A : NEUTRAL_A_PLUS_B;
      pair.presubOperands[0] = minus ? second : first;
      pair.presubOperands[1] = minus ? first : second;
    }
    require(accept("}"));
    PairArgument result;
    result.base = PairBase::Presub;
    return result;
  }

  consteval PairArgument argument(Pair& pair) {
    const bool negate = accept("-"), absolute = accept("|");
    PairArgument result = accept("{") ? presubtract(pair) : operand();
    result.negate = negate;
    result.absolute = absolute;
    if (accept(".")) {
      unsigned count = 0;
      for (unsigned l = lane(); l < 4; l = lane()) {
        require(count < 3);
        result.lanes[count++] = static_cast<std::uint8_t>(l);
      }
      require(count == 1 || count == 3);
      if (count == 1) result.lanes[1] = result.lanes[2] = result.lanes[3] = result.lanes[0];
    }
    if (absolute) require(accept("|"));
    return result;
  }

  // "t1.xyz = ": returns the mask.
  consteval std::uint8_t destination(PairHalf& half, Pair& pair) {
    const PairArgument to = operand();
    require(to.base == PairBase::Scratch || to.base == PairBase::Result);
    half.destination = to.base;
    half.index = to.index;
    std::uint8_t mask = 15;
    if (accept(".zeroed")) {
      pair.maskKind = PairMask::Zeroed;
    } else if (accept(".oned")) {
      pair.maskKind = PairMask::Oned;
    } else if (accept(".touched")) {
      pair.maskKind = PairMask::Touched;
    } else if (accept(".")) {
      mask = 0;
      for (unsigned l = lane(); l < 4; l = lane()) mask |= static_cast<std::uint8_t>(1 << l);
    }
    skipSpace();
    require(accept("="));
    skipSpace();
    return mask;
  }

  consteval const Operation& operation() {
    for (const Operation& known : operations)
      if (accept(known.name)) return known;
    throw "unknown operation";
  }

  consteval void arguments(PairHalf& half, Pair& pair) {
    unsigned count = 0;
    for (skipSpace(); !rest.empty() && rest.front() != ';' && rest.front() != '/' && rest.front() != '*' &&
                      rest.front() != '!' && rest.front() != '~';
         skipSpace()) {
      require(count < 3);
      half.arguments[count++] = argument(pair);
    }
    if (accept("*2")) half.scale = 1;
    skipSpace();
  }

  consteval Pair pair() {
    Pair result;
    result.mask = destination(result.rgb, result);
    const Operation& first = operation();
    result.rgb.operation = first.rgb;
    arguments(result.rgb, result);
    result.alpha = result.rgb;
    result.alpha.operation = first.alpha;
    if (accept("/")) {
      skipSpace();
      // The first half writes only RGB, this one alpha.
      result.mask &= 7;
      if (rest.front() == 't' || rest.front() == 'D') {
        result.alpha = {};
        require(destination(result.alpha, result) == 8);
        result.mask |= 8;
      }
      const Operation& second = operation();
      result.alpha.operation = second.alpha;
      for (PairArgument& a : result.alpha.arguments) a = {};
      result.alpha.scale = 0;
      arguments(result.alpha, result);
    }
    if (accept("!")) result.finish = PairFinish::This;
    if (accept("~")) result.finish = PairFinish::Never;
    return result;
  }
};

}  // namespace pair_text

namespace pair_text {

consteval void collectNeeds(PairSequence& sequence, const Pair& pair) {
  const auto note = [&](PairBase base, std::uint8_t index) {
    if (base == PairBase::Scratch) sequence.scratch |= static_cast<std::uint8_t>(1 << index);
    if (base == PairBase::Derived) sequence.derived |= static_cast<std::uint16_t>(1 << index);
  };
  for (const PairHalf* half : {&pair.rgb, &pair.alpha}) {
    note(half->destination, half->index);
    for (const PairArgument& argument : half->arguments) note(argument.base, argument.index);
  }
}

}  // namespace pair_text

// Parses an expansion. "!" after a pair: it applies the instruction's clamp and scale. "~": it does not, although it
// writes D.
consteval PairSequence pairs(std::string_view text) {
  pair_text::Parser parser{text};
  PairSequence result;
  for (parser.skipSpace(); !parser.rest.empty(); parser.skipSpace()) {
    const Pair pair = parser.pair();
    pair_text::collectNeeds(result, pair);
    result.pairs[result.count++] = pair;
    parser.skipSpace();
    if (!parser.rest.empty()) parser.require(parser.accept(";"));
  }
  return result;
}
