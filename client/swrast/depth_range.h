// Fixed-point depths of fragments. With a polygon offset or an extrapolated start value a depth can be out of range
// while the next fragment's is in range again: so the values are kept unclamped, and clamped for each fragment.
#pragma once

#include <algorithm>

#include "client/context/context.h"

// Fraction bits: enough that after a thousand steps a depth still equals the one that the chip computes there.
constexpr int depthFraction = 24;

// Converts to fixed point; NaN becomes 0. The limit is far beyond the depth of any fragment, but low enough that the
// steps of a span cannot overflow.
inline std::int64_t wideDepth(double depth, double maximum = 0x1p38) {
  constexpr double one = 1 << depthFraction;
  return depth == depth ? static_cast<std::int64_t>(std::clamp(depth, -maximum, maximum) * one) : 0;
}
inline std::int64_t depthStep(double step) {
  constexpr double half = 0.5 / (1 << depthFraction);
  return wideDepth(step + (step < 0 ? -half : half), 0x1p33);
}

inline std::uint32_t clampDepth(const ContextRecord* ctx, std::int64_t depth) {
  return static_cast<std::uint32_t>(
      std::clamp(depth >> depthFraction, std::int64_t{0}, static_cast<std::int64_t>(ctx->entry.buffers.depth.scale)));
}
