#include "client/entry/frame_pace.h"

#include <time.h>

#include <algorithm>

Stamp takeSwap(FramePace& pace, Stamp swap) {
  constexpr double ahead = 20;   // milliseconds: with less, the chip runs dry while a thread wakes up
  constexpr double pause = 100;  // a program that rests for longer tells nothing of its frames
  timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  const double now = static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
  const double since = std::min(now - pace.latest, pause);
  pace.usual = pace.latest ? pace.usual + (since - pace.usual) / 8 : ahead;
  pace.latest = now;
  const double lasts = ahead / std::max(pace.usual, 0.1);
  const unsigned allowed = std::clamp(static_cast<unsigned>(lasts), 2u, FramePace::most - 1);
  pace.swaps[pace.turn % FramePace::most] = swap;
  return pace.swaps[(pace.turn++ + FramePace::most - allowed) % FramePace::most];
}
