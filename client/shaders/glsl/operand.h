// A source or destination of an instruction during code generation: a symbol and a selection of its components.
#pragma once

#include <cstdint>

#include "client/shaders/glsl/symbol.h"

namespace glsl {

// Swizzle of one component. A destination writes the components that are not SWIZ_NONE; a source repeats the previous
// swizzle there.
enum Swiz : std::uint32_t { SWIZ_NONE, SWIZ_X, SWIZ_Y, SWIZ_Z, SWIZ_W, SWIZ_ZERO, SWIZ_ONE };

// Operand::swizzle: four swizzles of three bits each, and above them the following.
inline constexpr std::uint32_t swizzleAll = SWIZ_X | SWIZ_Y << 3 | SWIZ_Z << 6 | SWIZ_W << 9;
inline constexpr std::uint32_t swizzleInvert = 1u << 12;  // a source reads 1 - value
inline constexpr std::uint32_t swizzleNegate = 1u << 13;
inline constexpr unsigned registerOffsetShift = 14;         // two bits: a matrix's column
inline constexpr std::uint32_t swizzleSaturate = 1u << 16;  // clamps a destination to 0.0 .. 1.0

struct Operand {
  Symbol* symbol = nullptr;  // null: a source that selects only 0.0 and 1.0
  std::uint32_t swizzle = swizzleAll;
  Symbol* relativeAddress = nullptr;  // a scalar that is added to the register number
  // v[i] with a run-time index: selects one of the components in `swizzle`. ReadOperand resolves it.
  std::uint32_t indexSwizzle = swizzleAll;
  Symbol* indexSymbol = nullptr;
  // For samplers, and structures that contain them, indexSymbol is a register offset, one of these.
  const std::vector<std::int32_t>* indexPlaces = nullptr;

  Swiz select(int component) const { return static_cast<Swiz>(swizzle >> 3 * component & 7); }
  void setSelect(int component, Swiz s) {
    swizzle = (swizzle & ~(7u << 3 * component)) | static_cast<std::uint32_t>(s) << 3 * component;
  }
  std::int32_t registerOffset() const { return swizzle >> registerOffsetShift & 3; }

  int GetVectorDimension() const;  // how many components are selected
  void SetMask();                  // selects all components of the symbol
  void SetScalarMask(int component);
  void takeIndex(const Operand& whole);  // copies the run-time index of `whole`, which contains this operand
};

Operand operandOn(Symbol* symbol);
Operand constantOperand(Swiz zeroOrOne);
// Uses the swizzle of one component for all four.
Operand replicated(Operand operand, int component);
Operand column(Operand matrix, int index);
Operand negated(Operand operand);

// Must a value be swizzled before it is written to the destination, as for `v.zx` or `v.y`?
bool IsRealSwizzle(const Operand& destination);
// Sets the swizzles for a move from `tempSource`, whose components are in order from x on, to `dst`.
void SetReverseSwizzle(Operand& tempSource, Operand& dstOut, const Operand& dst);
ILSelect GetSwizzle(Swiz s);
// Applies a swizzle to the selected components. Indices beyond them select the last one.
void ApplySwizzle(Operand& operand, int count, const int* selection);
// Makes unselected components read 0.0, for instructions that always use all four.
void ZeroUnusedCmp(Operand& operand);

}  // namespace glsl
