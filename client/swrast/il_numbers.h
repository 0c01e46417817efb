// Conversions that are undefined for some values in C++, but not in IL.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

// Rounds toward zero. NaN and values out of range give the smallest integer.
inline std::int32_t ilToInt(double value) {
  if (value > -2147483649.0 && value < 2147483648.0) return static_cast<std::int32_t>(value);
  return std::numeric_limits<std::int32_t>::min();
}

// Depth value: the low 32 bits of the integer part; NaN becomes 0.
inline std::uint32_t ilToDepth(double value) {
  if (value > -9.2e18 && value < 9.2e18) return static_cast<std::uint32_t>(static_cast<std::int64_t>(value));
  return 0;
}

// NaN is returned unchanged.
inline double ilClamp01(double value) { return value < 0.0 ? 0.0 : value > 1.0 ? 1.0 : value; }
