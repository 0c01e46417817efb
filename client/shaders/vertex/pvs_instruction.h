// Vertex-engine instructions: four dwords, in the same format in program memory, compiled programs and the command
// stream. Everything that writes, reads or runs vertex-engine code uses these helpers.
//
//   word 0   operation and destination
//   words 1-3   sources A, B, C; or word 3 a second, scalar operation when pvsDual is set
#pragma once

#include <cstdint>

struct PvsInstruction {
  std::uint32_t word[4];
  bool operator==(const PvsInstruction&) const = default;
};

// ---- Operations: the low byte of word 0 ----------------------------------------------------------------------------

enum PvsOperation : std::uint32_t {
  PVS_NOP = 0,
  PVS_DOT_PRODUCT = 1,
  PVS_MULTIPLY = 2,
  PVS_ADD = 3,
  PVS_MULTIPLY_ADD = 4,
  PVS_DISTANCE_VECTOR = 5,
  PVS_FRACTION = 6,
  PVS_MAXIMUM = 7,
  PVS_MINIMUM = 8,
  PVS_SET_GREATER_THAN_EQUAL = 9,
  PVS_SET_LESS_THAN = 10,
  PVS_MULTIPLY_X2_ADD = 11,
  PVS_MULTIPLY_CLAMP = 12,
  PVS_FLT2FIX_DX = 13,      // floor
  PVS_FLT2FIX_DX_RND = 14,  // floor(v + 0.5)

  // The math unit works on scalars, the w lane of A unless the operation says otherwise.
  PVS_MATH = 64,
  PVS_EXP_BASE2_DX = 65,
  PVS_LOG_BASE2_DX = 66,
  PVS_EXP_BASE_E = 67,  // reads C.w
  PVS_LIGHT_COEFF_DX = 68,
  PVS_POWER_FUNC_FF = 69,  // A.w ^ C.w
  PVS_RECIP_DX = 70,       // the DX forms give the largest float for 0, the FF forms 0
  PVS_RECIP_FF = 71,
  PVS_RECIP_SQRT_DX = 72,  // of the absolute value
  PVS_RECIP_SQRT_FF = 73,  // keeps the sign
  PVS_MATH_MULTIPLY = 74,  // A.x * A.y
  PVS_EXP_BASE2 = 75,
  PVS_LOG_BASE2 = 76,
  PVS_MATH_13 = 77,  // three sources; never written
  PVS_MATH_14 = 78,
  PVS_POWER_FUNC_FF_CLAMP01 = 79,
  PVS_SINE = 80,  // sine and cosine: not on the first generation
  PVS_COSINE = 81,

  // The two-cycle forms, needed to read three different temporaries.
  PVS_MACRO = 128,
  PVS_MACRO_MULTIPLY_ADD = 128,
  PVS_MACRO_MULTIPLY_X2_ADD = 129,
};

// Number of sources that an operation reads.
constexpr unsigned pvsSourceCount(std::uint32_t operation) {
  constexpr std::uint8_t vector[15] = {0, 2, 2, 2, 3, 2, 1, 2, 2, 2, 2, 3, 3, 1, 1};
  constexpr std::uint8_t math[18] = {0, 1, 1, 1, 3, 2, 1, 1, 1, 1, 2, 1, 1, 3, 3, 2, 1, 1};
  if (operation >= PVS_MACRO) return operation <= PVS_MACRO_MULTIPLY_X2_ADD ? 3 : 0;
  if (operation >= PVS_MATH) return operation - PVS_MATH < 18 ? math[operation - PVS_MATH] : 0;
  return operation < 15 ? vector[operation] : 0;
}

// ---- Word 0 --------------------------------------------------------------------------------------------------------

enum PvsDestinationType : std::uint32_t {
  PVS_DST_TEMP = 0,
  PVS_DST_ADDRESS = 1,
  PVS_DST_OUTPUT = 2,
  PVS_DST_OUTPUT_X = 3,  // the x result goes to every written component
  PVS_DST_ALT_TEMP = 4,
  PVS_DST_INPUT = 5,
};

inline constexpr std::uint32_t pvsDual = 1u << 28;
inline constexpr std::uint32_t pvsWriteXyzw = 15;

constexpr std::uint32_t pvsDestination(PvsOperation operation, std::uint32_t type, std::uint32_t index,
                                       std::uint32_t mask = pvsWriteXyzw) {
  return operation | (type & 15) << 8 | (index & 127) << 13 | (mask & 15) << 20;
}
constexpr std::uint32_t pvsOperationOf(std::uint32_t word0) { return word0 & 0xFF; }
constexpr std::uint32_t pvsDestinationType(std::uint32_t word0) { return word0 >> 8 & 15; }
constexpr std::uint32_t pvsDestinationIndex(std::uint32_t word0) { return word0 >> 13 & 127; }
constexpr std::uint32_t pvsWriteMask(std::uint32_t word0) { return word0 >> 20 & 15; }  // x in bit 0
constexpr std::uint32_t pvsWithDestination(std::uint32_t word0, std::uint32_t type, std::uint32_t index) {
  return (word0 & ~(0xFu << 8 | 0x7Fu << 13)) | (type & 15) << 8 | (index & 127) << 13;
}
constexpr std::uint32_t pvsWithMask(std::uint32_t word0, std::uint32_t mask) {
  return (word0 & ~(15u << 20)) | (mask & 15) << 20;
}

// ---- Words 1 to 3 --------------------------------------------------------------------------------------------------

enum PvsSourceType : std::uint32_t {
  PVS_SRC_TEMP = 0,
  PVS_SRC_INPUT = 1,
  PVS_SRC_CONSTANT = 2,
  PVS_SRC_ALT_TEMP = 3,
  PVS_SRC_NONE = 5,  // in words that the operation does not read
};

// Swizzle, three bits per lane, x lowest.
enum PvsSelect : std::uint32_t { PVS_X = 0, PVS_Y = 1, PVS_Z = 2, PVS_W = 3, PVS_0 = 4, PVS_1 = 5 };
constexpr std::uint32_t pvsSelects(std::uint32_t x, std::uint32_t y, std::uint32_t z, std::uint32_t w) {
  return x | y << 3 | z << 6 | w << 9;
}
constexpr std::uint32_t pvsReplicate(std::uint32_t select) { return pvsSelects(select, select, select, select); }
inline constexpr std::uint32_t pvsXyzw = pvsSelects(PVS_X, PVS_Y, PVS_Z, PVS_W);
inline constexpr std::uint32_t pvsOnes = pvsReplicate(PVS_1);
inline constexpr std::uint32_t pvsZeros = pvsReplicate(PVS_0);

inline constexpr std::uint32_t pvsAddressRelative = 1u << 4;
inline constexpr std::uint32_t pvsLoopRelative = 1u << 31;
inline constexpr std::uint32_t pvsRegisterBits = 0x80001FFF | 3u << 29;  // all that selects the register, not its lanes

constexpr std::uint32_t pvsSource(std::uint32_t type, std::uint32_t index, std::uint32_t selects = pvsXyzw,
                                  std::uint32_t negate = 0) {
  return (type & 15) | (index & 255) << 5 | (selects & 0xFFF) << 13 | (negate & 15) << 25;
}
constexpr std::uint32_t pvsSourceType(std::uint32_t source) { return source & 15; }
constexpr std::uint32_t pvsSourceIndex(std::uint32_t source) { return source >> 5 & 255; }
constexpr std::uint32_t pvsSourceSelects(std::uint32_t source) { return source >> 13 & 0xFFF; }
constexpr std::uint32_t pvsSelectOf(std::uint32_t source, unsigned lane) { return source >> (13 + 3 * lane) & 7; }
constexpr std::uint32_t pvsNegate(std::uint32_t source) { return source >> 25 & 15; }  // x in bit 0
constexpr std::uint32_t pvsAddressComponent(std::uint32_t source) { return source >> 29 & 3; }
constexpr bool pvsIsRelative(std::uint32_t source) { return source & (pvsAddressRelative | pvsLoopRelative); }
constexpr std::uint32_t pvsWithLanes(std::uint32_t source, std::uint32_t selects, std::uint32_t negate = 0) {
  return (source & pvsRegisterBits) | (selects & 0xFFF) << 13 | (negate & 15) << 25;
}

// ---- Word 3 of a dual instruction: a math operation on two components of one register -------------------------------

struct PvsScalar {
  std::uint32_t operation;         // PVS_MATH + n
  std::uint32_t type, index;       // the register that both operands read
  std::uint32_t selectA, selectB;  // one component each
  bool negateA, negateB;
  std::uint32_t destination, component;  // alternate temporary 0 to 3 and the one component written
  bool relative;
  std::uint32_t addressComponent;
};

constexpr std::uint32_t pvsScalarWord(const PvsScalar& s) {
  const std::uint32_t math = s.operation - PVS_MATH;
  return (s.type & 3) | (math >> 4 & 1) << 2 | (s.relative ? pvsAddressRelative : 0) | (s.index & 255) << 5 |
         (s.selectA & 7) << 13 | (s.selectB & 7) << 16 | (s.destination & 3) << 19 | (math & 15) << 21 |
         std::uint32_t{s.negateA} << 25 | std::uint32_t{s.negateB} << 26 | (s.component & 3) << 27 |
         (s.addressComponent & 3) << 29;
}
constexpr PvsScalar pvsScalar(std::uint32_t word3) {
  return {.operation = PVS_MATH + ((word3 >> 21 & 15) | (word3 >> 2 & 1) << 4),
          .type = word3 & 3,
          .index = word3 >> 5 & 255,
          .selectA = word3 >> 13 & 7,
          .selectB = word3 >> 16 & 7,
          .negateA = (word3 >> 25 & 1) != 0,
          .negateB = (word3 >> 26 & 1) != 0,
          .destination = word3 >> 19 & 3,
          .component = word3 >> 27 & 3,
          .relative = (word3 & pvsAddressRelative) != 0,
          .addressComponent = word3 >> 29 & 3};
}

// ---- Whole instructions --------------------------------------------------------------------------------------------

constexpr PvsInstruction pvsOp1(PvsOperation operation, std::uint32_t type, std::uint32_t index, std::uint32_t mask,
                                std::uint32_t a) {
  return {{pvsDestination(operation, type, index, mask), a, a, a}};
}
constexpr PvsInstruction pvsOp2(PvsOperation operation, std::uint32_t type, std::uint32_t index, std::uint32_t mask,
                                std::uint32_t a, std::uint32_t b) {
  return {{pvsDestination(operation, type, index, mask), a, b, b}};
}
constexpr PvsInstruction pvsOp3(PvsOperation operation, std::uint32_t type, std::uint32_t index, std::uint32_t mask,
                                std::uint32_t a, std::uint32_t b, std::uint32_t c) {
  return {{pvsDestination(operation, type, index, mask), a, b, c}};
}
// A move multiplies by 1.0. That source names the same register, so it never needs a second read port.
constexpr PvsInstruction pvsMove(std::uint32_t type, std::uint32_t index, std::uint32_t mask, std::uint32_t a) {
  const std::uint32_t one = pvsWithLanes(a, pvsOnes);
  return {{pvsDestination(PVS_MULTIPLY, type, index, mask), a, one, one}};
}

// Output 0 is the position.
constexpr bool pvsWritesPosition(const PvsInstruction& instruction) {
  const std::uint32_t type = pvsDestinationType(instruction.word[0]);
  return (type == PVS_DST_OUTPUT || type == PVS_DST_OUTPUT_X) && pvsDestinationIndex(instruction.word[0]) == 0;
}
constexpr bool pvsReadsInput(const PvsInstruction& instruction) {
  const auto& [word0, a, b, c] = instruction.word;
  const std::uint32_t last = word0 & pvsDual ? pvsScalar(c).type : pvsSourceType(c);
  return pvsSourceType(a) == PVS_SRC_INPUT || pvsSourceType(b) == PVS_SRC_INPUT || last == PVS_SRC_INPUT;
}
