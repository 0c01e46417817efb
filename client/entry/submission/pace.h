// Throttles a program to a few frames ahead of the chip. Without a limit, its picture and its reactions would be
// seconds late.
#pragma once

#include "abi/word.h"

// The latest steps of one kind: a window's swaps, or a context's submissions.
struct Pace {
  static constexpr unsigned maximum = 32;

  Stamp steps[maximum];  // ring buffer
  unsigned turn;
  double latest;  // time of the latest step, in milliseconds
  double usual;   // average milliseconds between two steps
};

// Records a step. Returns the earlier one that the chip must complete before the next step; 0: none.
Stamp recordStep(Pace& pace, Stamp step);
