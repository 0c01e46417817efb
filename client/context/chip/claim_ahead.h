// Prefetches cache lines while many vertices are written into a command buffer. The chip has read these lines since
// they were last written, so the processor's cache has lost them, and waiting for each costs more than all the rest.
#pragma once

#include <cstdint>

inline void claimAhead(const std::uint32_t* out) {
  constexpr int dwords = 256;
  asm volatile("prefetchw %0" ::"m"(out[dwords]));
}
