// Encodes instructions and operands as IL tokens.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "client/shaders/glsl/operand.h"

namespace glsl {

using Tokens = std::vector<std::uint32_t>;
using Words = std::array<std::uint32_t, 4>;  // the bits of a constant's four floats

// IL modifier of a source: swizzle, negation and complement.
std::uint32_t sourceModifier(const Operand& source);

// Appends one instruction per register of the destination; sources with a single register are used for all. `writeDst`
// false: an instruction without a destination, such as IL_IFC. `indexConstant` holds 0.0, 1.0, 2.0 and 3.0; it is
// needed for destinations with a run-time component index.
void appendSimpleOpCode(Tokens& code, std::uint32_t op, const Operand& dst, std::span<const Operand> srcs,
                        const Operand* indexConstant = nullptr, bool writeDst = true);
// Loads the address register for operands with a run-time register index. `components` gets the address component of
// each operand, the destination first, then the sources.
void appendRelativeAddressSetup(Tokens& code, const Operand& dst, std::span<const Operand> srcs, int (&components)[4]);

}  // namespace glsl
