// From operands to the tokens of the shader language.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "client/shaders/glsl/operand.h"

namespace glsl {

using Tokens = std::vector<std::uint32_t>;
using Words = std::array<std::uint32_t, 4>;  // a constant's

// Of a source, without what relates to its register.
std::uint32_t sourceModifier(const Operand& source);

// Appends one instruction for each register of the destination; sources of one register stay. An instruction without
// destination (`writeDst`) is a comparison. `indexConstant` selects 0.0, 1.0, 2.0 and 3.0; it is needed where the
// destination's component is known only at run time.
void appendSimpleOpCode(Tokens& code, std::uint32_t op, const Operand& dst, std::span<const Operand> srcs,
                        const Operand* indexConstant = nullptr, bool writeDst = true);
// Loads the address register for operands whose register is known only at run time. `components` tells which component
// each got: the destination's first, then those of the sources.
void appendRelativeAddressSetup(Tokens& code, const Operand& dst, std::span<const Operand> srcs, int (&components)[4]);

}  // namespace glsl
