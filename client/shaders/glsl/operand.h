// A value while code is generated for it: a symbol and the components of it that are meant. The same record names what
// an instruction reads and what it writes.
#pragma once

#include <cstdint>

#include "client/shaders/glsl/symbol.h"

namespace glsl {

// What an operand selects for each component. A destination writes where anything is selected; a source repeats the
// last selection where nothing is.
enum Swiz : std::uint32_t { SWIZ_NONE, SWIZ_X, SWIZ_Y, SWIZ_Z, SWIZ_W, SWIZ_ZERO, SWIZ_ONE };

// Four selections of three bits each, and above them:
inline constexpr std::uint32_t swizzleAll = SWIZ_X | SWIZ_Y << 3 | SWIZ_Z << 6 | SWIZ_W << 9;
inline constexpr std::uint32_t swizzleInvert = 1u << 12;  // a source reads 1 - value
inline constexpr std::uint32_t swizzleNegate = 1u << 13;
inline constexpr unsigned registerOffsetShift = 14;         // two bits: a matrix's column
inline constexpr std::uint32_t swizzleSaturate = 1u << 16;  // a destination keeps to 0.0 .. 1.0

struct Operand {
  Symbol* symbol = nullptr;  // null: a source that selects only 0.0 and 1.0
  std::uint32_t swizzle = swizzleAll;
  Symbol* relativeAddress = nullptr;  // a scalar that is added to the register number
  // v[i]: which of the selected components is meant, is known only at run time. ReadOperand resolves it.
  std::uint32_t indexSwizzle = swizzleAll;
  Symbol* indexSymbol = nullptr;
  // For samplers, and structures that have some, it says how many registers further they stand: one of these numbers.
  const std::vector<std::int32_t>* indexPlaces = nullptr;

  Swiz select(int component) const { return static_cast<Swiz>(swizzle >> 3 * component & 7); }
  void setSelect(int component, Swiz s) {
    swizzle = (swizzle & ~(7u << 3 * component)) | static_cast<std::uint32_t>(s) << 3 * component;
  }
  std::int32_t registerOffset() const { return swizzle >> registerOffsetShift & 3; }

  int GetVectorDimension() const;  // how many components are selected
  void SetMask();                  // all that the symbol has
  void SetScalarMask(int component);
  void takeIndex(const Operand& whole);  // of which it is a part
};

Operand operandOn(Symbol* symbol);
Operand constantOperand(Swiz zeroOrOne);
// Selects in all components what the operand has in one.
Operand replicated(Operand operand, int component);
Operand column(Operand matrix, int index);
Operand negated(Operand operand);

// The selected components are to be written elsewhere than they stand: `v.zx`, `v.y`.
bool IsRealSwizzle(const Operand& destination);
// For a value that was computed in `tempSource` with its components in a row: how to move it to `dst`.
void SetReverseSwizzle(Operand& tempSource, Operand& dstOut, const Operand& dst);
ILSelect GetSwizzle(Swiz s);
// Component number `selection[i]` of what is selected. More than there are: the last.
void ApplySwizzle(Operand& operand, int count, const int* selection);
// Components that the operand does not have read 0.0, for instructions that always combine four.
void ZeroUnusedCmp(Operand& operand);

}  // namespace glsl
