// Access to rows of 32-bit words, four at a time. Words after the row are not touched: they can be pixels of another
// window.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <cstring>

// Loads min(count, 4) words; the others are 0.
inline __m128i loadFirst(const std::uint8_t* from, int count) {
  if (count >= 4) return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
  const auto word = [from](int i) {
    int value;
    std::memcpy(&value, from + 4 * i, sizeof value);
    return _mm_cvtsi32_si128(value);
  };
  if (count == 1) return word(0);
  const __m128i two = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
  return count == 2 ? two : _mm_unpacklo_epi64(two, word(2));
}

inline void storeFirst(std::uint8_t* to, __m128i words, int count) {
  if (count >= 4) return _mm_storeu_si128(reinterpret_cast<__m128i*>(to), words);
  if (count & 2) {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(to), words);
    words = _mm_unpackhi_epi64(words, words);
    to += 8;
  }
  if (count & 1) {
    const int word = _mm_cvtsi128_si32(words);
    std::memcpy(to, &word, sizeof word);
  }
}
