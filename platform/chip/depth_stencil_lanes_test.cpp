// testDepth gives the same results as testDepthStencil.
#include "platform/chip/depth_stencil_lanes.h"

#include <gtest/gtest.h>

namespace chip {
namespace {

TEST(Depths, FastTestGivesTheSameResults) {
  const IntLanes depth = {0, 0x100, 0x100, 0x200, 0x7FFFFF, 0xFFFFFF, 0xFFFFFF, 0x300},
                 there = {0, 0x100, 0x200, 0x100, 0x800000, 0xFFFFFF, 0, 0x300};
  int decided = 0;
  for (std::uint32_t format : {0u, 2u})
    for (std::uint32_t writes : {0u, 4u})
      for (std::uint32_t function = 0; function < 8; ++function) {
        const DepthStencil state = readDepthStencil(2 | writes, function, 0, format);
        if (!state.order.decides) continue;
        ++decided;
        const IntLanes before = format ? there << 8 | 0x5A : there >> 8;
        IntLanes alive[2], stored[2] = {before, before};
        for (IntLanes& lanes : alive) lanesOf(lanes, 0x7F);
        testDepthStencil(state, false, depth, alive[0], stored[0]);
        testDepth(state.order, depth, alive[1], stored[1]);
        EXPECT_EQ(bitsOf(alive[0]), bitsOf(alive[1])) << "function " << function << ", format " << format;
        EXPECT_EQ(bitsOf(stored[0] != stored[1]), 0u) << "function " << function << ", format " << format;
      }
  EXPECT_EQ(decided, 2 * 2 * 6);  // all functions except EQUAL and NOTEQUAL
}

}  // namespace
}  // namespace chip
