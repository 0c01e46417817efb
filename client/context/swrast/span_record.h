// The row of fragments that the triangle fills are drawing; lines use the same record. Interpolated values are
// multiplied by 1/w.
#pragma once

#include "client/context/swrast/fragment_record.h"
#include "client/context/swrast/span_arrays.h"

struct SpanEdge {
  std::int32_t baseStep, carryStep;  // of x a row, without and with a carry of the fraction
  std::int32_t fractionStep;         // in units of 2^-31, as the fraction
  std::int32_t x, fraction;
};

// A buffer's pixels around the triangle that is being drawn, if the window owns them all and their rows are plain
// memory.
struct PlainPixels {
  std::uint8_t* corner;  // null: each row is asked for by itself
  std::ptrdiff_t pitch;
  std::int32_t x, y;  // of the corner
  std::int32_t end;   // one past the last column

  std::uint8_t* at(std::int32_t column, std::int32_t row, std::uint32_t bytesPerPixel) const {
    return corner + (row - y) * pitch + (column - x) * static_cast<std::ptrdiff_t>(bytesPerPixel);
  }
};

struct SpanRecord : SpanArrays {
  SpanEdge left, right;  // right.x is one past the last fragment
  std::int32_t x, y;     // the first fragment
  std::int64_t zStart;   // may lie outside the depth range, as all of these: each fragment is clamped
  std::uint8_t facing;   // 1 front
  std::int32_t length;   // 1 to arrayLength
  FragmentValues start;  // of the first fragment

  // Changes for one fragment in x and in y.
  FragmentValues xStep, yStep;
  std::int64_t zXStep;
  float zYStepF, zXStepF;  // before truncation

  // What texture environments ask of the fragment that they are working on.
  struct {
    std::int32_t steps;                // from the start values to its coordinates
    const float *primary, *secondary;  // before any texture
  } textured;

  PlainPixels colors, depths, stencils;

  std::uint8_t done;  // all are dead
};
