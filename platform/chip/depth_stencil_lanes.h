// Depth and stencil tests for eight samples at a time.
#pragma once

#include "platform/chip/lanes.h"

namespace chip {

// A comparison function: for which relations of a value to the stored one the test passes, as masks of all bits.
struct Relation {
  std::int32_t less = 0, equal = 0, greater = 0;
  bool always() const { return less && equal && greater; }
};
Relation readRelation(unsigned function);
LANES_INLINE void compare(const Relation& allowed, const IntLanes& value, const IntLanes& stored, IntLanes& passes) {
  passes =
      ((value < stored) & allowed.less) | ((value == stored) & allowed.equal) | ((value > stored) & allowed.greater);
}

// A depth test in a form without branches. It passes if (depth ^ turned) < (stored ^ turned) + more.
struct DepthOrder {
  bool decides = false;  // usable: no stencil test, and the function is neither EQUAL nor NOTEQUAL
  bool writes = false;
  std::int32_t turned = 0, more = 0;
  std::int32_t shift = 0;  // position of the depth in its word; 0: 16-bit depth
};

struct DepthStencil {
  struct Face {
    Relation function;
    std::uint8_t fail, pass, depthFail;
  };
  bool stencil = false, test = false, write = false;
  bool narrow = false;  // 16-bit depth and no stencil
  Relation depthFunction;
  Face faces[2]{};
  DepthOrder order;
  std::int32_t reference = 0, valueMask = 0, writeMask = 0;

  bool on() const { return stencil || test; }
};

DepthStencil readDepthStencil(std::uint32_t control, std::uint32_t functions, std::uint32_t stencilWord,
                              std::uint32_t format);

// Stencil test of the lanes in `alive`: clears those that fail, and updates the stencil values in `stored`.
void testStencil(const DepthStencil& state, bool back, const IntLanes& passesDepth, IntLanes& alive, IntLanes& stored);

// `alive`: mask of the lanes to test; those that fail are cleared. `depth` has 24 bits. `stored`: words of the buffer,
// which are updated.
LANES_INLINE void testDepthStencil(const DepthStencil& state, bool back, const IntLanes& depth, IntLanes& alive,
                                   IntLanes& stored) {
  IntLanes passes = ~IntLanes{};
  const IntLanes own = state.narrow ? depth >> 8 : depth;
  if (state.test) compare(state.depthFunction, own, state.narrow ? stored & 0xFFFF : (stored >> 8) & 0xFFFFFF, passes);
  if (state.stencil) testStencil(state, back, passes, alive, stored);
  alive &= passes;
  if (state.write) stored = alive ? (state.narrow ? own : own << 8 | (stored & 255)) : stored;
}

// The same as testDepthStencil, for states whose DepthOrder `decides`.
LANES_INLINE void testDepth(const DepthOrder& order, const IntLanes& depth, IntLanes& alive, IntLanes& stored) {
  typedef std::uint32_t Unsigned __attribute__((vector_size(4 * laneCount), may_alias));
  const IntLanes own = depth >> (8 - order.shift), word = stored;
  const auto there = reinterpret_cast<IntLanes>(reinterpret_cast<const Unsigned&>(word) >> order.shift);
  alive &= (own ^ order.turned) < (there ^ order.turned) + order.more;
  if (order.writes) stored = alive ? own << order.shift | (word & ((1 << order.shift) - 1)) : word;
}

}  // namespace chip
