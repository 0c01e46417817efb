// Samples one level of a two-dimensional texture at a row of points.
#pragma once

#include <bit>
#include <cstdint>

#include "client/context/texture/texture_object.h"

// Rows are processed in vectors of four. The padding after the last element has undefined values.
constexpr int rowLength = 32, rowRoom = rowLength + 4;
inline void eachFour(int count, auto visit) {
  for (int first = 0; first < count; first += 4)
    for (int i = first; i < first + 4; ++i) visit(i);
}
using RowNumbers = float[rowRoom];

// `number` if `wanted`, otherwise 0. A branch would prevent vectorisation.
inline float onlyIf(bool wanted, float number) {
  return std::bit_cast<float>(std::bit_cast<std::uint32_t>(number) & -std::uint32_t{wanted});
}

// Samples at normalised coordinates. False: not supported for this level, and nothing has been written.
bool sampleRow(ContextRecord* ctx, TextureObject* texture, const TextureLevel& level, bool linear, const float* s,
               const float* t, int count, float (*texels)[4]);
