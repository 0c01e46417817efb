// The row of fragments that the triangle fills are drawing; lines use the same record. Interpolated values are
// multiplied by 1/w, colours are in the draw buffer's scale. Texture coordinates and generic inputs lie component by
// component.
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
};

struct SpanRecord : SpanArrays {
  SpanEdge left, right;  // right.x is one past the last fragment
  std::int32_t x, y;     // the first fragment
  std::int64_t zStart;   // may lie outside the depth range, as all of these: each fragment is clamped
  float wStart;          // 1/w
  std::uint8_t facing;   // 1 front
  float colorStart[4], secondaryStart[4];
  float texStart[4][fragmentSets], genericStart[4][fragmentSets];
  float fogStart;
  std::int32_t length;  // 1 to arrayLength

  // Changes of the start values a row, as the left edge steps, and for one fragment in x and in y.
  float colorBaseStep[4], colorCarryStep[4], colorXStep[4], colorYStep[4];
  float secondaryBaseStep[4], secondaryCarryStep[4], secondaryXStep[4], secondaryYStep[4];
  std::int64_t zBaseStep, zCarryStep, zXStep;
  float zYStepF, zXStepF;  // before truncation
  float wBaseStep, wCarryStep, wYStep, wXStep;
  float texBaseStep[4][fragmentSets], texCarryStep[4][fragmentSets], texXStep[4][fragmentSets],
      texYStep[4][fragmentSets];
  float genericBaseStep[4][fragmentSets], genericCarryStep[4][fragmentSets], genericXStep[4][fragmentSets],
      genericYStep[4][fragmentSets];
  float fogBaseStep, fogCarryStep, fogYStep, fogXStep;

  // What texture environments ask of the fragment that they are working on.
  struct {
    std::int32_t steps;                // from the start values to its coordinates
    const float *primary, *secondary;  // before any texture
  } textured;

  PlainPixels colors, depths, stencils;

  std::uint8_t done;  // all are dead
};
