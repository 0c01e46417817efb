// Eight vertices are worked on side by side: each scalar of the vertex engine is a row of eight.
#pragma once

#include <xmmintrin.h>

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
  // Beyond 2^23 there are no fractions, and the conversion would not fit.
  const IntLanes small = (value < 8388608.0f) & (value > -8388608.0f);
  const Lanes limited = reinterpret_cast<Lanes>(reinterpret_cast<IntLanes>(value) & small);
  Lanes whole = __builtin_convertvector(__builtin_convertvector(limited, IntLanes), Lanes);
  whole -= reinterpret_cast<Lanes>(reinterpret_cast<IntLanes>(Lanes{} + 1.0f) & (whole > limited));
  to = small ? whole : value;
}

LANES_INLINE void squareRootOf(Lanes& to, const Lanes& value) {
  float in[laneCount], out[laneCount];
  std::memcpy(in, &value, sizeof in);
  for (unsigned half = 0; half < laneCount; half += 4) _mm_storeu_ps(out + half, _mm_sqrt_ps(_mm_loadu_ps(in + half)));
  std::memcpy(&to, out, sizeof out);
}

}  // namespace chip
