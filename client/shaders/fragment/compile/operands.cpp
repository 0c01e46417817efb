#include <algorithm>

#include "client/shaders/fragment/compile/scan.h"
#include "client/shaders/fragment/compile/translate.h"

namespace {

// Largest subset of the wanted channels that one ALU pair can read, with a swizzle and sign that the chip supports.
struct Part {
  std::uint8_t channels;
  FSOperand operand;
};

Part largestPart(const FSOperand& from, std::uint8_t wanted) {
  constexpr std::uint8_t orders[][3] = {{0, 1, 2}, {1, 2, 0}, {2, 0, 1}, {3, 2, 1}, {0, 0, 0},
                                        {1, 1, 1}, {2, 2, 2}, {3, 3, 3}, {4, 4, 4}, {5, 5, 5}};
  Part best = {static_cast<std::uint8_t>(wanted & 8), from};
  unsigned maximum = 0;
  for (const auto& order : orders) {
    for (const bool negate : {false, true}) {
      unsigned count = 0;
      std::uint8_t channels = wanted & 8;
      for (unsigned i = 0; i < 3; ++i) {
        if (!(wanted >> i & 1) || from.select[i] != order[i] || from.negate[i] != negate) continue;
        channels |= static_cast<std::uint8_t>(1 << i);
        ++count;
      }
      if (count <= maximum) continue;
      maximum = count;
      best.channels = channels;
      std::copy_n(order, 3, best.operand.select);
      std::fill_n(best.operand.negate, 3, negate);
    }
  }
  return best;
}

// Complement, bias and doubling, combined into a presubtract operation, the sign of its result, and a scale.
struct Presubtraction {
  std::int8_t operation;  // -1: none
  bool negated;
  std::uint8_t scale;
};
Presubtraction presubtractionOf(const FSSource& s) {
  if (s.bias) return {NEUTRAL_1_MINUS_2A, !s.invert, static_cast<std::uint8_t>(s.twice ? 0 : 4)};
  return {static_cast<std::int8_t>(s.invert ? NEUTRAL_1_MINUS_A : -1), false, static_cast<std::uint8_t>(s.twice)};
}

}  // namespace

FSResult FSTranslation::emit(std::uint32_t opcode, std::uint16_t to, std::uint8_t mask,
                             std::initializer_list<FSOperand> sources, bool clamp) const {
  FSOperation operation = {.opcode = opcode, .destination = to, .clamp = clamp};
  for (unsigned i = 0; i < 4; ++i) operation.writeMode[i] = mask >> i & 1;
  std::ranges::copy(sources, operation.source);
  return emit(operation);
}

FSResult FSTranslation::load(std::uint16_t to, std::uint8_t mask, const FSOperand& from, std::uint8_t scale) const {
  while (mask) {
    const Part part = largestPart(from, mask);
    FSOperation operation = {.opcode = IL_MOV, .destination = to, .scale = scale, .source = {part.operand}};
    for (unsigned i = 0; i < 4; ++i) operation.writeMode[i] = part.channels >> i & 1;
    if (const FSResult error = emit(operation)) return error;
    mask &= static_cast<std::uint8_t>(~part.channels);
  }
  return FS_OK;
}

std::uint16_t __TavikFSSourceRegister(const FSScanState& scan, unsigned source, unsigned row) {
  const FSSource& s = scan.source[source];
  const unsigned number = s.number + row;
  switch (s.type) {
    case IL_REG_CONST:
      return scan.constantRegister[number];
    case IL_REG_TEMP:
      return static_cast<std::uint16_t>(FS_REG_TEMP + number);
    case IL_REG_GENERIC:
      return scan.genericRegister[number];
    case IL_REG_FOG:
      return scan.fogRegister;
    case IL_REG_TEXCOORD:
      return static_cast<std::uint16_t>(FS_REG_SETS + number);
    case IL_REG_SECONDARY:
      return FS_REG_SECONDARY;
    case IL_REG_WINDOW_POS:
      return scan.positionRegister;
    default:
      return FS_REG_COLOUR;
  }
}

std::uint16_t __TavikFSDestRegister(const FSScanState& scan) {
  switch (scan.destinationType) {
    case IL_REG_TEMP:
      return static_cast<std::uint16_t>(FS_REG_TEMP + scan.destination);
    case IL_REG_TEXCOORD:
      return static_cast<std::uint16_t>(FS_REG_SETS + scan.destination);
    case IL_REG_SECONDARY:
      return FS_REG_SECONDARY;
    case IL_REG_COLOR_OUT:
      return static_cast<std::uint16_t>(FS_REG_COLOUR_OUT + scan.destination);
    case IL_REG_DEPTH_OUT:
      return FS_REG_DEPTH_OUT;
    default:
      return FS_REG_COLOUR;
  }
}

FSResult __TavikFSExpandSourceModifiers(const FSTranslation& t, const FSSource& s, std::uint16_t from,
                                        std::uint16_t to) {
  const Presubtraction presub = presubtractionOf(s);
  // Absolute value and signs are applied last; if nothing comes between, they are part of the move.
  const bool signsLater = s.sign || s.divide;
  FSOperand value = {.reg = from};
  std::copy_n(s.select, 4, value.select);
  const auto addSigns = [&s](FSOperand& operand, bool negated) {
    operand.absolute = s.absolute;
    for (unsigned i = 0; i < 4; ++i) operand.negate[i] = s.negate[i] != (negated && !s.absolute);
  };

  if (presub.operation < 0) {
    if (!signsLater) addSigns(value, false);
    if (const FSResult error = t.load(to, 15, value, presub.scale)) return error;
  } else {
    // The presubtract unit reads registers without modifiers.
    const bool identity = value.isPlain();
    if (!identity)
      if (const FSResult error = t.load(to, 15, value)) return error;
    FSOperand result = {.reg = identity ? from : to, .presub = presub.operation};
    if (signsLater)
      std::ranges::fill(result.negate, presub.negated);
    else
      addSigns(result, presub.negated);
    if (const FSResult error = t.load(to, 15, result, presub.scale)) return error;
  }
  if (!signsLater) return FS_OK;

  const FSOperand itself = {.reg = to};
  if (s.sign)
    if (const FSResult error = t.emit(IL_SGN, to, 15, {itself})) return error;
  if (s.divide) {
    const std::uint16_t reciprocal = t.work.dividedSource;
    const auto divided = static_cast<std::uint8_t>((1 << s.divide) - 1);
    if (const FSResult error = t.emit(IL_RCP, reciprocal, 15, {fsReplicated(to, s.divide)})) return error;
    if (const FSResult error = t.emit(IL_MUL, to, divided, {itself, {.reg = reciprocal}})) return error;
  }
  FSOperand signs = itself;
  addSigns(signs, false);
  const bool any = signs.absolute || std::ranges::count(signs.negate, true);
  return any ? t.load(to, 15, signs) : FS_OK;
}
