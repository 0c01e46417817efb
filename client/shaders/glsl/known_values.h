// What an instruction gives when its operands are known before the program runs.
#pragma once

#include <functional>
#include <optional>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

using KnownLane = std::optional<float>;
using KnownLanes = std::array<KnownLane, 4>;

// The value of a register's component.
using ReadComponent = std::function<KnownLane(const LinkedOperand& source, std::uint32_t component)>;

// What a source reads in a lane, with its modifiers.
KnownLane knownSource(const LinkedOperand& source, unsigned lane, const ReadComponent& component);
// What the instruction writes to each component; nothing where it writes nothing.
KnownLanes knownResult(const LinkedInstruction& instruction, const ReadComponent& component);

}  // namespace glsl
