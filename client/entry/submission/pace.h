// How far a program may run ahead of the chip: a few frames. Without a limit it is seen, and answers, seconds late.
#pragma once

#include "abi/word.h"

// The last steps of one kind: a window's swaps, or a context's submissions.
struct Pace {
  static constexpr unsigned most = 32;

  Stamp steps[most];  // by turns
  unsigned turn;
  double latest;  // milliseconds: when
  double usual;   // milliseconds between two
};

// Notes a step, and says which one the chip has to be done with before the next; 0: none.
Stamp takeStep(Pace& pace, Stamp step);
