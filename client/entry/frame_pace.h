// How many swaps of a window the chip may still have to do when the program goes on. Without a limit a program that draws
// faster than the chip is seen, and answers, dozens of frames late.
#pragma once

#include "abi/word.h"

struct FramePace {
  static constexpr unsigned most = 16;

  Stamp swaps[most];  // the last ones, by turns
  unsigned turn;      // the oldest of them
  double latest;      // milliseconds: when
  double usual;       // milliseconds between two
};

// Notes a swap, and says what the chip has to be done with before the next frame.
Stamp takeSwap(FramePace& pace, Stamp swap);
