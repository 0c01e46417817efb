// Integer components as fractions: unsigned ones reach from 0 to 1, signed ones from -1 to 1 without an exact 0.
#pragma once

#include <limits>
#include <type_traits>

#include "client/core/forward.h"

template <class Integer>
constexpr float fractionUnit = sizeof(Integer) == 4
                                   ? 2.3283075e-10f
                                   : static_cast<float>(1.0 /
                                                        std::numeric_limits<std::make_unsigned_t<Integer>>::max());

// Rounded once, at the end.
template <class Integer>
constexpr float normalized(Integer component) {
  constexpr double unit = fractionUnit<Integer>;
  return static_cast<float>(std::is_signed_v<Integer> ? component * (2 * unit) + unit : component * unit);
}
