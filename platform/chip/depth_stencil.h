// The stencil and depth tests, on the words of eight samples.
#pragma once

#include "platform/chip/lanes.h"

namespace chip {

// What a value may be to the stored one, all bits set where it may.
struct Relation {
  std::int32_t less = 0, equal = 0, greater = 0;
  bool always() const { return less && equal && greater; }
};
Relation readRelation(unsigned function);
LANES_INLINE void compare(const Relation& allowed, const IntLanes& value, const IntLanes& stored, IntLanes& passes) {
  passes =
      ((value < stored) & allowed.less) | ((value == stored) & allowed.equal) | ((value > stored) & allowed.greater);
}

// A depth test alone, in a form without branches: after both are turned round, or not, the value must be less than the
// stored one and so much more.
struct DepthOrder {
  bool decides = false;  // there is no stencil test, and the function is about the order
  bool writes = false;
  std::int32_t turned = 0, more = 0;
  std::int32_t shift = 0;  // of the depth in its word; a narrow one has fewer bits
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

// The stencil test of samples that are `alive`, and what the words become by it. Takes those out that fail.
void testStencil(const DepthStencil& state, bool back, const IntLanes& passesDepth, IntLanes& alive, IntLanes& stored);

// `alive` has all bits set in the lanes that take part, and keeps those that pass. `depth` has 24 bits; `stored`
// becomes what the buffer holds afterwards.
LANES_INLINE void testDepthStencil(const DepthStencil& state, bool back, const IntLanes& depth, IntLanes& alive,
                                   IntLanes& stored) {
  IntLanes passes = ~IntLanes{};
  const IntLanes own = state.narrow ? depth >> 8 : depth;
  if (state.test) compare(state.depthFunction, own, state.narrow ? stored & 0xFFFF : (stored >> 8) & 0xFFFFFF, passes);
  if (state.stencil) testStencil(state, back, passes, alive, stored);
  alive &= passes;
  if (state.write) stored = alive ? (state.narrow ? own : own << 8 | (stored & 255)) : stored;
}

// The same where the order of depths decides.
LANES_INLINE void testDepth(const DepthOrder& order, const IntLanes& depth, IntLanes& alive, IntLanes& stored) {
  typedef std::uint32_t Unsigned __attribute__((vector_size(4 * laneCount), may_alias));
  const IntLanes own = depth >> (8 - order.shift), word = stored;
  const auto there = reinterpret_cast<IntLanes>(reinterpret_cast<const Unsigned&>(word) >> order.shift);
  alive &= (own ^ order.turned) < (there ^ order.turned) + order.more;
  if (order.writes) stored = alive ? own << order.shift | (word & ((1 << order.shift) - 1)) : word;
}

}  // namespace chip
