#include "client/entry/submission/pace.h"

#include <time.h>

#include <algorithm>

Stamp recordStep(Pace& pace, Stamp step) {
  // Milliseconds. With less, the chip runs out of work while a thread wakes up; with more, other programs wait long.
  constexpr double ahead = 20;
  constexpr double pause = 100;  // longer intervals count as this: the program was idle
  timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  const double now = static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
  pace.usual = pace.latest ? pace.usual + (std::min(now - pace.latest, pause) - pace.usual) / 8 : ahead;
  pace.latest = now;
  const unsigned allowed = std::clamp(static_cast<unsigned>(ahead / std::max(pace.usual, 0.1)), 2u, Pace::maximum);
  const unsigned current = pace.turn++;
  pace.steps[current % Pace::maximum] = step;
  // A wait costs more than a short step, so only one step in several waits, for all of them.
  const unsigned atOnce = allowed / 2;
  return current % atOnce ? 0 : pace.steps[(current - (allowed - atOnce + 1)) % Pace::maximum];
}
