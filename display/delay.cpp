#include <chrono>

#include "display/Molen_dolm.h"

// Registers settle within microseconds, too short for a sleep.
void TNXMDelay(std::uint32_t microseconds) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + std::chrono::microseconds(microseconds);
  while (Clock::now() < end) __builtin_ia32_pause();
}
