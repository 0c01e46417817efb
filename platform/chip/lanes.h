// Eight vertices are worked on side by side: each scalar of the vertex engine is a row of eight.
#pragma once

#include <immintrin.h>

#include <array>
#include <cstdint>
#include <cstring>

namespace chip {

constexpr unsigned laneCount = 8;
typedef float Lanes __attribute__((vector_size(4 * laneCount), may_alias));
typedef std::int32_t IntLanes __attribute__((vector_size(4 * laneCount), may_alias));

struct alignas(4 * laneCount) Row {
  Lanes lanes;
};

// The functions take results by reference: how rows travel by value depends on the processor compiled for.
#define LANES_INLINE [[gnu::always_inline]] inline

LANES_INLINE void broadcast(Lanes& to, float value) {
  to = Lanes{value, value, value, value, value, value, value, value};
}

LANES_INLINE void floorOf(Lanes& to, const Lanes& value) {
#ifdef __AVX2__
  __m256 whole;
  std::memcpy(&whole, &value, sizeof whole);
  whole = _mm256_floor_ps(whole);
  std::memcpy(&to, &whole, sizeof to);
  to += 0.0f;  // no negative zeros, as below
#else
  // Beyond 2^23 there are no fractions, and the conversion would not fit.
  const IntLanes small = (value < 8388608.0f) & (value > -8388608.0f);
  const Lanes limited = reinterpret_cast<Lanes>(reinterpret_cast<IntLanes>(value) & small);
  Lanes whole = __builtin_convertvector(__builtin_convertvector(limited, IntLanes), Lanes);
  whole -= reinterpret_cast<Lanes>(reinterpret_cast<IntLanes>(Lanes{} + 1.0f) & (whole > limited));
  to = small ? whole : value;
#endif
}

// The words at `base` + `at` * step bytes.
template <int step>
LANES_INLINE void gather(IntLanes& to, const void* base, const IntLanes& at) {
#ifdef __AVX2__
  __m256i places;
  std::memcpy(&places, &at, sizeof places);
  places = _mm256_i32gather_epi32(static_cast<const int*>(base), places, step);
  std::memcpy(&to, &places, sizeof places);
#else
  for (unsigned i = 0; i < laneCount; ++i) {
    std::int32_t word;
    std::memcpy(&word, static_cast<const char*>(base) + std::int64_t{step} * at[i], sizeof word);
    to[i] = word;
  }
#endif
}

// Numbers of up to 16 bits as shares of the largest one: exactly the quotients, which take far longer. The reciprocal
// lies in two parts, the first so short that its product with any such number is exact.
struct Share {
  float first, rest;
};
constexpr std::array<Share, 17> makeShares() {
  std::array<Share, 17> shares{};
  for (int width = 1; width <= 16; ++width) {
    const double reciprocal = 1.0 / ((1 << width) - 1);
    const double steps = static_cast<double>(std::int64_t{1} << 23);  // 24 - width bits from the first one on
    const double first = static_cast<double>(static_cast<std::int64_t>(reciprocal * steps)) / steps;
    shares[static_cast<std::size_t>(width)] = {static_cast<float>(first), static_cast<float>(reciprocal - first)};
  }
  return shares;
}
constexpr std::array<Share, 17> shares = makeShares();
LANES_INLINE void shareOf(Lanes& to, const IntLanes& number, unsigned width) {
  const Lanes value = __builtin_convertvector(number, Lanes);
  to = value * shares[width].first + value * shares[width].rest;
}

LANES_INLINE void squareRootOf(Lanes& to, const Lanes& value) {
  float in[laneCount], out[laneCount];
  std::memcpy(in, &value, sizeof in);
  for (unsigned half = 0; half < laneCount; half += 4) _mm_storeu_ps(out + half, _mm_sqrt_ps(_mm_loadu_ps(in + half)));
  std::memcpy(&to, out, sizeof out);
}

}  // namespace chip
