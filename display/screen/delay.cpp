#include "display/pieces.h"

// Busy waiting: registers settle within microseconds, which is too short for a sleep.
void TNXMDelay(std::uint32_t microseconds) {
  const std::uint64_t ticks = std::uint64_t{microseconds} * gulCPUSpeedMHz, start = TNXQueryTickCount();
  while (TNXQueryTickCount() - start < ticks) __builtin_ia32_pause();
}
