/*
 * Interprets encoded vertex-engine instructions against registers whose storage the caller owns.
 * For each instruction, the operands are fetched with swizzle and negation applied, passed to the
 * vector or the math unit, and the result is stored under the write mask. A dual instruction adds
 * a scalar operation decoded from its last word. Nothing but the registers carries over from one
 * instruction to the next. Reads outside a register file give zeros and writes outside are
 * dropped; only an unknown operation is an error.
 */
#include "client/shaders/vertex/pvs_core.h"

#include <cfloat>
#include <cmath>
#include <optional>

namespace {

using Vector = PvsVector;

// Rounds toward zero. A NaN or a number that does not fit gives an offset outside of every register file.
std::int64_t addressOffset(float component) {
  // INT32_MIN stays negative after a register index of at most 255 is added, so the read misses
  // the file.
  return component > -1e9f && component < 1e9f ? static_cast<std::int64_t>(component) : INT32_MIN;
}

template <class File>
Vector readFile(const File& file, std::int64_t index) {
  return index >= 0 && index < static_cast<std::int64_t>(file.size()) ? file[static_cast<std::size_t>(index)]
                                                                      : Vector{};
}

// The type is a separate argument because a scalar word keeps it in two bits, with part of the
// operation beside it. The index and address fields have the same place in both kinds of word.
Vector readRegister(const PvsRegisters& r, std::uint32_t type, std::uint32_t source) {
  std::int64_t index = pvsSourceIndex(source);
  if (source & pvsAddressRelative) index += addressOffset(r.address.v[pvsAddressComponent(source)]);
  switch (type) {
    case PVS_SRC_TEMP:
      return readFile(r.temporaries, index);
    case PVS_SRC_INPUT:
      return readFile(r.inputs, index);
    case PVS_SRC_CONSTANT:
      return readFile(r.constants, index);
    case PVS_SRC_ALT_TEMP:
      return readFile(std::span(r.alternates), index);
    default:
      return {};
  }
}

float __TavikTCLVSSelectComponent(const Vector& from, std::uint32_t select, bool negate) {
  if (select > PVS_1) return 0.0f;  // never negated
  const float value = select < PVS_0 ? from.v[select] : select == PVS_1 ? 1.0f : 0.0f;
  return negate ? -value : value;
}

Vector __TavikTCLVSFetchOperand(const PvsRegisters& r, std::uint32_t source) {
  std::uint32_t moved = source;
  if (source & pvsLoopRelative) {
    const std::int64_t index = std::int64_t{pvsSourceIndex(source)} + r.loopCounter;
    // The index has to fit its eight bits, or it would run into the swizzle. A miss here gives
    // zero in every lane, even in those that select 1.
    if (index < 0 || index > 255) return {};
    moved = (source & ~(255u << 5)) | static_cast<std::uint32_t>(index) << 5;
  }
  const Vector from = readRegister(r, pvsSourceType(source), moved);
  Vector result;
  for (unsigned i = 0; i < 4; ++i)
    result.v[i] = __TavikTCLVSSelectComponent(from, pvsSelectOf(source, i), pvsNegate(source) >> i & 1);
  return result;
}

Vector replicated(double value) {
  const auto v = static_cast<float>(value);
  return {{v, v, v, v}};
}

template <class F>
Vector lanes(F f) {
  return {{f(0), f(1), f(2), f(3)}};
}

std::optional<Vector> vectorOperation(std::uint32_t operation, const Vector& a, const Vector& b, const Vector& c) {
  switch (operation) {
    case PVS_DOT_PRODUCT:
      return replicated(a.v[0] * b.v[0] + a.v[1] * b.v[1] + a.v[2] * b.v[2] + a.v[3] * b.v[3]);
    case PVS_MULTIPLY:
      return lanes([&](int i) { return a.v[i] * b.v[i]; });
    case PVS_ADD:
      return lanes([&](int i) { return a.v[i] + b.v[i]; });
    case PVS_MULTIPLY_ADD:
    case PVS_MACRO_MULTIPLY_ADD:
      return lanes([&](int i) { return a.v[i] * b.v[i] + c.v[i]; });
    case PVS_MULTIPLY_X2_ADD:
    case PVS_MACRO_MULTIPLY_X2_ADD:
      return lanes([&](int i) { return 2 * a.v[i] * b.v[i] + c.v[i]; });
    case PVS_DISTANCE_VECTOR:
      // For a distance of 2, A.yz = 4, 4 and B.yw = 0.5, 0.5 give 1, 2, 4, 0.5.
      return Vector{{1.0f, a.v[1] * b.v[1], a.v[2], b.v[3]}};
    case PVS_FRACTION:
      return lanes([&](int i) { return a.v[i] - std::floor(a.v[i]); });
    case PVS_MAXIMUM:
      // The direction of the comparison matters: on a tie, or if either operand is NaN, both this
      // and the minimum below give B.
      return lanes([&](int i) { return a.v[i] > b.v[i] ? a.v[i] : b.v[i]; });
    case PVS_MINIMUM:
      return lanes([&](int i) { return b.v[i] > a.v[i] ? a.v[i] : b.v[i]; });
    case PVS_SET_GREATER_THAN_EQUAL:
      return lanes([&](int i) { return a.v[i] >= b.v[i] ? 1.0f : 0.0f; });
    case PVS_SET_LESS_THAN:
      return lanes([&](int i) { return a.v[i] < b.v[i] ? 1.0f : 0.0f; });
    case PVS_MULTIPLY_CLAMP: {
      // The upper bound is tested in w, the lower one in x. If both products are 6, a C.w of 5
      // gives 5; a C.w of 10 gives 6, or 7 if C.x is 7.
      if (a.v[3] * b.v[3] > c.v[3]) return replicated(c.v[3]);
      const float product = a.v[0] * b.v[0];
      return replicated(c.v[0] > product ? c.v[0] : product);
    }
    case PVS_FLT2FIX_DX:
      return lanes([&](int i) { return std::floor(a.v[i]); });
    case PVS_FLT2FIX_DX_RND:
      // Halves go up: 2.5 gives 3 and -2.5 gives -2.
      return lanes([&](int i) { return std::floor(a.v[i] + 0.5f); });
    default:
      return std::nullopt;
  }
}

// Powers, logarithms and exponentials are computed in double and rounded once.
std::optional<Vector> __TavikTCLVSMathOp(std::uint32_t operation, const Vector& a, const Vector& b, const Vector& c) {
  const double s = a.v[3];
  const auto power = [](double base, double exponent) { return std::pow(base, exponent); };
  switch (operation) {
    case PVS_EXP_BASE2_DX: {
      // An s of 2.5 gives 4, 0.5, about 5.657, and 1.
      const double whole = std::floor(s);
      return Vector{{static_cast<float>(std::exp2(whole)), static_cast<float>(s - whole),
                     static_cast<float>(std::exp2(s)), 1.0f}};
    }
    case PVS_LOG_BASE2_DX: {
      if (s == 0) return Vector{{-FLT_MAX, 1.0f, -FLT_MAX, 1.0f}};
      // An s of -10 has size 10: exponent 3, mantissa 1.25, logarithm about 3.32.
      const double size = std::fabs(s);
      // An infinity or NaN has no usable exponent. Squaring gives +infinity for either infinity
      // and keeps a NaN.
      if (!std::isfinite(size)) return Vector{{a.v[3] * a.v[3], 1.0f, a.v[3] * a.v[3], 1.0f}};
      const int exponent = std::ilogb(size);  // exact, where floor(log2) can be one too low
      return Vector{{static_cast<float>(exponent), static_cast<float>(std::ldexp(size, -exponent)),
                     static_cast<float>(std::log2(size)), 1.0f}};
    }
    case PVS_EXP_BASE_E:
      return replicated(std::exp(static_cast<double>(c.v[3])));
    case PVS_LIGHT_COEFF_DX: {
      const float exponent = c.v[3] < -128 ? -128 : c.v[3] > 128 ? 128 : c.v[3];
      const bool lit = b.v[3] > 0 && a.v[3] > 0;
      // A.w = 0.5, B.w = 0.8 and C.w = 2 give 1, 0.8, 0.25, 1. If A.w or B.w is not positive, z is
      // 0 whatever the power would be.
      return Vector{{1.0f, b.v[3] > 0 ? b.v[3] : 0.0f, lit ? static_cast<float>(power(s, exponent)) : 0.0f, 1.0f}};
    }
    case PVS_POWER_FUNC_FF:
      return replicated(power(s, c.v[3]));
    case PVS_POWER_FUNC_FF_CLAMP01: {
      const double value = power(s, c.v[3]);
      return replicated(value >= 1 ? 1 : value > 0 ? value : 0);  // NaN: 0
    }
    case PVS_RECIP_DX:
      return replicated(s == 0 ? FLT_MAX : 1 / s);
    case PVS_RECIP_FF:
      return replicated(s == 0 ? 0 : 1 / s);
    case PVS_RECIP_SQRT_DX:
      return replicated(s == 0 ? FLT_MAX : 1 / std::sqrt(std::fabs(s)));
    case PVS_RECIP_SQRT_FF:
      // -4 gives -0.5 here but 0.5 in the DX form.
      return replicated(s == 0 ? 0 : std::copysign(1 / std::sqrt(std::fabs(s)), s));
    case PVS_MATH_MULTIPLY:
      return replicated(a.v[0] * a.v[1]);
    case PVS_EXP_BASE2:
      return replicated(std::exp2(s));
    case PVS_LOG_BASE2:
      return replicated(s == 0 ? -FLT_MAX : std::log2(s));
    case PVS_SINE:
      return replicated(std::sin(s));
    case PVS_COSINE:
      return replicated(std::cos(s));
    default:
      return std::nullopt;
  }
}

std::optional<Vector> compute(std::uint32_t operation, const Vector& a, const Vector& b, const Vector& c) {
  // The macro forms are numbered above the math range but are vector operations.
  return operation >= PVS_MATH && operation < PVS_MACRO ? __TavikTCLVSMathOp(operation, a, b, c)
                                                        : vectorOperation(operation, a, b, c);
}

// Marks an empty half, which is not an error. It has to be tested before compute, which has no
// result for either number and would make the instruction invalid.
bool isNop(std::uint32_t operation) { return operation == PVS_NOP || operation == PVS_MATH; }

void writeRegister(PvsRegisters& r, std::uint32_t word0, Vector result) {
  const std::uint32_t type = pvsDestinationType(word0), index = pvsDestinationIndex(word0);
  const auto in = [&](std::span<Vector> file) { return index < file.size() ? &file[index] : nullptr; };
  Vector* to = nullptr;
  switch (type) {
    case PVS_DST_TEMP:
      to = in(r.temporaries);
      break;
    case PVS_DST_ADDRESS:
      to = &r.address;
      break;
    case PVS_DST_OUTPUT_X:
      // Replicated before the mask is applied, so each written component gets x.
      result = replicated(result.v[0]);
      [[fallthrough]];
    case PVS_DST_OUTPUT:
      to = in(r.outputs);
      break;
    case PVS_DST_ALT_TEMP:
      to = in(r.alternates);
      break;
    case PVS_DST_INPUT:
      to = in(r.inputs);
      break;
    default:
      break;
  }
  if (!to) return;
  for (unsigned i = 0; i < 4; ++i)
    if (pvsWriteMask(word0) >> i & 1) to->v[i] = result.v[i];
}

}  // namespace

bool pvsExecute(const PvsInstruction& instruction, PvsRegisters& registers) {
  const auto& [word0, a, b, c] = instruction.word;
  const bool dual = word0 & pvsDual;
  const std::uint32_t operation = pvsOperationOf(word0);

  // Both halves read before either writes.
  std::optional<Vector> result, scalarResult;
  if (!isNop(operation)) {
    // In a dual instruction word 3 is not a source, so a first operation that uses C sees zeros.
    result = compute(operation, __TavikTCLVSFetchOperand(registers, a), __TavikTCLVSFetchOperand(registers, b),
                     dual ? Vector{} : __TavikTCLVSFetchOperand(registers, c));
    if (!result) return false;
  }
  const PvsScalar scalar = pvsScalar(c);
  if (dual && !isNop(scalar.operation)) {
    const Vector from = readRegister(registers, scalar.type, c);
    const float left = __TavikTCLVSSelectComponent(from, scalar.selectA, scalar.negateA);
    const float right = __TavikTCLVSSelectComponent(from, scalar.selectB, scalar.negateB);
    // PVS_MATH_MULTIPLY takes A.x * A.y, and a replicated operand would give left * left: 4
    // instead of 6 for 2 and 3. Other operations find their second operand in B.w or C.w, so right
    // is passed as both.
    if (scalar.operation == PVS_MATH_MULTIPLY)
      scalarResult = replicated(left * right);
    else
      scalarResult = __TavikTCLVSMathOp(scalar.operation, replicated(left), replicated(right), replicated(right));
    if (!scalarResult) return false;
  }

  if (result) writeRegister(registers, word0, *result);
  // The two-bit destination is always within the alternates. This write comes last, so it wins
  // where both halves write the same component.
  if (scalarResult) registers.alternates[scalar.destination].v[scalar.component] = scalarResult->v[scalar.component];
  return true;
}

// Registers keep the results of the instructions before an invalid one. An empty program succeeds.
bool pvsRun(std::span<const PvsInstruction> program, PvsRegisters& registers) {
  for (const PvsInstruction& instruction : program)
    if (!pvsExecute(instruction, registers)) return false;
  return true;
}
