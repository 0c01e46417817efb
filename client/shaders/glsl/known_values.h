// Constant folding: results of instructions whose operands are known at link time.
#pragma once

#include <functional>
#include <optional>

#include "client/shaders/glsl/linked_code.h"

namespace glsl {

using KnownLane = std::optional<float>;
using KnownLanes = std::array<KnownLane, 4>;

// Returns the value of a register's component; empty: unknown.
using ReadComponent = std::function<KnownLane(const LinkedOperand& source, std::uint32_t component)>;

// The value that a source reads in a lane, with its modifiers applied.
KnownLane knownSource(const LinkedOperand& source, unsigned lane, const ReadComponent& component);
// The values that the instruction writes. Empty components are unknown or not written.
KnownLanes knownResult(const LinkedInstruction& instruction, const ReadComponent& component);

}  // namespace glsl
