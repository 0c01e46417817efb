// Samples of one level of a two-dimensional texture, for a row of points at once.
#pragma once

#include <bit>
#include <cstdint>

#include "client/context/texture/texture_object.h"

// Vectors take four numbers at a time: there is room behind the last one, whatever lies there.
constexpr int rowLength = 32, rowRoom = rowLength + 4;
inline void eachFour(int count, auto visit) {
  for (int first = 0; first < count; first += 4)
    for (int i = first; i < first + 4; ++i) visit(i);
}
using RowNumbers = float[rowRoom];

// The number, or 0. A branch would keep a loop from becoming vectors.
inline float onlyIf(bool wanted, float number) {
  return std::bit_cast<float>(std::bit_cast<std::uint32_t>(number) & -std::uint32_t{wanted});
}

// At normalised coordinates. False: texels of the level's format are read one by one, and nothing has been written.
bool sampleRow(ContextRecord* ctx, TextureObject* texture, const TextureLevel& level, bool linear, const float* s,
               const float* t, int count, float (*texels)[4]);
