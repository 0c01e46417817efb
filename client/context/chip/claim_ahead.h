// Writing many vertices into a command buffer. The chip has read its lines since they were last written, and has them
// in its own keeping: to wait for each of them costs more than all the rest, so they are asked for well ahead.
#pragma once

#include <cstdint>

inline void claimAhead(const std::uint32_t* out) {
  constexpr int dwords = 256;
  asm volatile("prefetchw %0" ::"m"(out[dwords]));
}
