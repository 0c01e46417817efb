// Texture units that the software rasteriser uses.
#pragma once

#include <emmintrin.h>

#include <bit>

#include "client/context/state/procs.h"

// One bit per unit.
inline std::uint32_t texturedUnits(const RasterFlags& raster) {
  // Shifts the flag into the sign bit of each word, and packs the signs of sixteen words into sixteen bits.
  constexpr int toSign = std::countl_zero(std::uint32_t{RASTER_TEXTURED});
  const auto four = [&raster](int first) {
    return _mm_slli_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(raster.unit + first)), toSign);
  };
  const __m128i low = _mm_packs_epi32(_mm_srai_epi32(four(0), 31), _mm_srai_epi32(four(4), 31)),
                high = _mm_packs_epi32(_mm_srai_epi32(four(8), 31), _mm_srai_epi32(four(12), 31));
  return static_cast<std::uint32_t>(_mm_movemask_epi8(_mm_packs_epi16(low, high)));
}
