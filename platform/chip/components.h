// Bit layout of the components of texels and pixels, and their conversion to and from floats.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

namespace chip {

struct Component {
  enum Kind : std::uint8_t { unsignedPart, signedPart, half, whole };  // whole: a 32-bit float
  std::uint8_t word, shift, width;
  Kind kind;
};

// The chip's half floats have no infinities: exponent 31 is an ordinary one.
inline float fromHalf(std::uint32_t half) {
  const std::uint32_t exponent = half >> 10 & 31, mantissa = half & 0x3FF;
  const float magnitude = exponent == 0
                              ? std::ldexp(static_cast<float>(mantissa), -24)
                              : std::ldexp(static_cast<float>(mantissa | 0x400), static_cast<int>(exponent) - 25);
  return half & 0x8000 ? -magnitude : magnitude;
}

inline std::uint32_t toHalf(float value) {
  const std::uint32_t bits = std::bit_cast<std::uint32_t>(value), sign = bits >> 16 & 0x8000;
  const float magnitude = std::fabs(value);
  if (!(magnitude < 131008.0f)) return sign | 0x7FFF;  // NaN too: the chip has none
  if (magnitude < 6.103515625e-05f) return sign | static_cast<std::uint32_t>(std::nearbyint(std::ldexp(magnitude, 24)));
  const std::uint32_t rounded = (bits & 0x7FFFFFFF) + 0xFFF + (bits >> 13 & 1);
  return sign | std::min((rounded >> 13) - (112u << 10), 0x7FFFu);
}

inline float componentValue(const Component& part, const std::uint32_t* words) {
  const std::uint32_t word = words[part.word];
  if (part.kind == Component::whole) return std::bit_cast<float>(word);
  const std::uint32_t stored = word >> part.shift & ((1u << part.width) - 1);
  if (part.kind == Component::half) return fromHalf(stored);
  if (part.kind == Component::unsignedPart)
    return static_cast<float>(stored) / static_cast<float>((1u << part.width) - 1);
  const int sign = 1 << (part.width - 1), value = static_cast<int>(stored ^ static_cast<std::uint32_t>(sign)) - sign;
  return std::max(static_cast<float>(value) / static_cast<float>(std::max(sign - 1, 1)), -1.0f);
}

}  // namespace chip
