// Depths on their way into the depth buffer. A polygon offset or an extrapolated start can lead out of the range, and the
// next fragment back into it: values are kept as they are and clamped for each fragment.
#pragma once

#include <algorithm>

#include "client/context/context.h"

// Far from where the steps of a span could overflow.
inline std::int64_t wideDepth(double depth) {
  constexpr double most = 0x1p40;
  return depth == depth ? static_cast<std::int64_t>(std::clamp(depth, -most, most)) : 0;
}

inline std::uint32_t clampDepth(const ContextRecord* ctx, std::int64_t depth) {
  return static_cast<std::uint32_t>(
      std::clamp(depth, std::int64_t{0}, static_cast<std::int64_t>(ctx->entry.buffers.depth.scale)));
}
