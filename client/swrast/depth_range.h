// Depths on their way into the depth buffer. A polygon offset or an extrapolated start can lead out of the range, and
// the next fragment back into it: values are kept as they are and clamped for each fragment.
#pragma once

#include <algorithm>

#include "client/context/context.h"

// Below a depth's word: what a row of a thousand fragments adds up must fit what the chip computes for each of them.
constexpr int depthFraction = 24;

// Far out of the range, but not where the steps of a span could overflow: fragments lie in the range, or near it.
inline std::int64_t wideDepth(double depth, double most = 0x1p38) {
  constexpr double one = 1 << depthFraction;
  return depth == depth ? static_cast<std::int64_t>(std::clamp(depth, -most, most) * one) : 0;
}
inline std::int64_t depthStep(double step) {
  constexpr double half = 0.5 / (1 << depthFraction);
  return wideDepth(step + (step < 0 ? -half : half), 0x1p33);
}

inline std::uint32_t clampDepth(const ContextRecord* ctx, std::int64_t depth) {
  return static_cast<std::uint32_t>(
      std::clamp(depth >> depthFraction, std::int64_t{0}, static_cast<std::int64_t>(ctx->entry.buffers.depth.scale)));
}
