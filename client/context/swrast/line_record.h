// The line that is being drawn.
#pragma once

#include "client/core/forward.h"

struct LineRecord {
  std::int32_t stippleCounter;  // bit of the pattern
  std::int32_t stippleRepeat;   // pixels that it has covered
  std::uint8_t stippleStarted;
  bool joinedBefore, joinedAfter;  // another line of a strip or an outline ends or starts there
  float patternStart;              // where smooth lines, and those of the chip, go on with it: a part of the pattern
  std::int32_t yMajor;
  std::int32_t pixelCount;
  float firstOffset;  // along the major axis, to the centre of the first pixel
  float majorDelta;
  std::int32_t startX, startY;
  std::int32_t xBaseStep, xCarryStep, yBaseStep, yCarryStep;  // without and with a carry of the fraction
  std::int32_t fraction, fractionStep;                        // of the minor coordinate, in units of 2^-31
  std::int32_t rowCount;                                      // width in pixels, or rows of a smooth line
  const SoftwareVertex* vertex0;
  const SoftwareVertex* vertex1;
  // Smooth lines, and those that stand for several samples: their pixels are covered or not.
  bool sharp;
  float width;
  float lineLength, dirX, dirY, normalX, normalY;
  float alongBaseStep, alongCarryStep, acrossBaseStep, acrossCarryStep, rowAlong, rowAcross, stippleOffset,
      stippleScale;
};
