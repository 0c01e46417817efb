#include "client/shaders/glsl/known_values.h"

#include <algorithm>
#include <cmath>

#include "client/context/shaders/comparisons.h"

namespace glsl {

namespace {

// Computes with doubles, like the interpreter. Results that are not finite are not folded.
struct Folding {
  std::uint32_t opcode;
  bool ofW;  // scalar operation, which reads only w
  double (*value)(double a, double b, double c);
};
const Folding foldings[] = {
    {IL_MOV, false, [](double a, double, double) { return a; }},
    {IL_ABS, false, [](double a, double, double) { return std::fabs(a); }},
    {IL_SGN, false, [](double a, double, double) { return a > 0    ? 1.0
                                                          : a == 0 ? 0.0
                                                                   : -1.0; }},
    {IL_CEIL, false, [](double a, double, double) { return std::ceil(a); }},
    {IL_FLR, false, [](double a, double, double) { return std::floor(a); }},
    {IL_FRC, false, [](double a, double, double) { return a - std::floor(a); }},
    {IL_TRUNC, false, [](double a, double, double) { return std::trunc(a); }},
    {IL_ADD, false, [](double a, double b, double) { return a + b; }},
    {IL_SUB, false, [](double a, double b, double) { return a - b; }},
    {IL_MUL, false, [](double a, double b, double) { return a * b; }},
    {IL_DIV, false, [](double a, double b, double) { return a / b; }},
    {IL_MAX, false, [](double a, double b, double) { return a >= b ? a : b; }},
    {IL_MIN, false, [](double a, double b, double) { return b > a ? a : b; }},
    {IL_MAD, false, [](double a, double b, double c) { return a * b + c; }},
    {IL_LRP, false, [](double a, double b, double c) { return a * b + (1 - a) * c; }},
    {IL_CLAMP, false, [](double a, double b, double c) { return std::min(std::max(a, b), c); }},
    {IL_RCP, true, [](double a, double, double) { return 1 / a; }},
    {IL_RSQ, true, [](double a, double, double) { return 1 / std::sqrt(a); }},
    {IL_SQRT, true, [](double a, double, double) { return std::sqrt(a); }},
    {IL_EXP2, true, [](double a, double, double) { return std::exp2(a); }},
    {IL_EXPE, true, [](double a, double, double) { return std::exp(a); }},
    {IL_LOG2, true, [](double a, double, double) { return std::log2(a); }},
    {IL_LN, true, [](double a, double, double) { return std::log(a); }},
    {IL_SIN, true, [](double a, double, double) { return std::sin(a); }},
    {IL_COS, true, [](double a, double, double) { return std::cos(a); }},
    {IL_POW, true, [](double a, double b, double) { return std::pow(a, b); }},
};

KnownLane number(double value) {
  const auto narrow = static_cast<float>(value);
  return std::isfinite(narrow) ? KnownLane(narrow) : std::nullopt;
}

KnownLane product(KnownLane a, KnownLane b) {
  if ((a && *a == 0) || (b && *b == 0)) return 0.0f;
  return a && b ? number(double{*a} * double{*b}) : std::nullopt;
}

}  // namespace

KnownLane knownSource(const LinkedOperand& source, unsigned lane, const ReadComponent& component) {
  constexpr std::uint32_t others = 0x00FE0000;  // modifiers that the compiler uses only for texture lookups
  if (source.modifier & others) return std::nullopt;
  const std::uint32_t select = ilSelectOf(source.modifier, lane);
  KnownLane value = select == IL_0   ? 0.0f
                    : select == IL_1 ? 1.0f
                    : select > IL_W  ? std::nullopt
                                     : component(source, select);
  if (!value) return value;
  if (source.modifier & ilComplement) value = 1 - *value;
  if (ilNegated(source.modifier, lane)) value = -*value;
  return value;
}

KnownLanes knownResult(const LinkedInstruction& instruction, const ReadComponent& component) {
  constexpr std::uint32_t scale = 15u << ilScaleShift;
  KnownLanes result;
  const std::uint32_t opcode = instruction.opcode(), controls = instruction.destination.modifier;
  if (controls & scale) return result;
  const auto* const folding = std::ranges::find(foldings, opcode, &Folding::opcode);
  const auto compute = [&](unsigned lane) -> KnownLane {
    KnownLane read[3];
    const std::size_t count = instruction.read().size();
    for (std::size_t s = 0; s < count; ++s)
      read[s] =
          knownSource(instruction.sources[s], folding != std::end(foldings) && folding->ofW ? 3 : lane, component);
    const auto& [a, b, c] = read;
    if (opcode == IL_DP4 || opcode == IL_LEN) {
      double sum = 0;
      for (unsigned l = 0; l < 4; ++l) {
        const KnownLane left = knownSource(instruction.sources[0], l, component),
                        right = knownSource(instruction.sources[opcode == IL_DP4], l, component);
        if (!left || !right) return std::nullopt;
        sum += double{*left} * double{*right};
      }
      return number(opcode == IL_DP4 ? sum : std::sqrt(sum));
    }
    if (opcode == IL_SET) return a && b ? KnownLane(ilHolds(instruction.token, *a, *b)) : std::nullopt;
    if (opcode == IL_SELECT) {
      if (a) return ilHolds(instruction.token, *a, ilReference(instruction.token)) ? b : c;
      return b == c ? b : std::nullopt;
    }
    // 0.0 times an unknown value counts as 0.0. This makes more conditions known.
    if (opcode == IL_MUL) return product(a, b);
    if (opcode == IL_MAD) {
      const KnownLane first = product(a, b);
      if (!first || !c) return std::nullopt;
      return a && b ? number(double{*a} * double{*b} + double{*c}) : c;
    }
    if (folding == std::end(foldings) ||
        !std::all_of(read, read + count, [](const KnownLane& l) { return l.has_value(); }))
      return std::nullopt;
    return number(folding->value(*a, b.value_or(0), c.value_or(0)));
  };
  for (unsigned lane = 0; lane < 4; ++lane) {
    const std::uint32_t control = ilWriteControl(controls, lane);
    if (control == IL_WRITE) result[lane] = compute(lane);
    if (control == IL_WRITE_ZERO) result[lane] = 0.0f;
    if (control == IL_WRITE_ONE) result[lane] = 1.0f;
    if (controls & ilSaturate && result[lane]) result[lane] = std::clamp(*result[lane], 0.0f, 1.0f);
  }
  return result;
}

}  // namespace glsl
