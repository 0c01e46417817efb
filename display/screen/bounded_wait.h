// Waits for the chip or for another process. A chip that is stuck or a client that does not answer may not hang the
// server: each wait ends, and a line in the log tells what it was for.
#pragma once

#include "xf86.h"

constexpr std::uint32_t enginePatience = 10'000;  // milliseconds: drawing may take its time

// Answers whether it came true. The first looks follow at once; most waits end with them.
template <class Done>
bool waitUntil(int screen, const char* what, Done done, std::uint32_t milliseconds = 2000) {
  constexpr int looksAtOnce = 1000;
  constexpr unsigned long pause = 100;  // microseconds
  for (int look = 0; look < looksAtOnce; look++)
    if (done()) return true;
  const std::uint32_t start = xf86Milliseconds();
  do {
    xf86usleep(pause);
    if (done()) return true;
  } while (xf86Milliseconds() - start < milliseconds);
  xf86DrvMsg(screen, X_ERROR, "Gave up waiting for %s\n", what);
  return false;
}
