// The stencil and depth tests, on the words of eight samples.
#pragma once

#include "platform/chip/lanes.h"

namespace chip {

struct DepthStencil {
  struct Face {
    std::uint8_t function, fail, pass, depthFail;
  };
  bool stencil = false, test = false, write = false;
  bool narrow = false;  // 16-bit depth and no stencil
  std::uint8_t depthFunction = 0;
  Face faces[2]{};
  std::int32_t reference = 0, valueMask = 0, writeMask = 0;

  bool on() const { return stencil || test; }
};

DepthStencil readDepthStencil(std::uint32_t control, std::uint32_t functions, std::uint32_t stencilWord,
                              std::uint32_t format);

// `alive` has all bits set in the lanes that take part, and keeps those that pass. `depth` has 24 bits; `stored`
// becomes what the buffer holds afterwards.
void testDepthStencil(const DepthStencil& state, bool back, const IntLanes& depth, IntLanes& alive, IntLanes& stored);

}  // namespace chip
