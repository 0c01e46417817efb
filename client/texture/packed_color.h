// A colour as in the chip's registers: alpha in the top byte, then red, green, blue.
#pragma once

#include "client/context/state/misc.h"

inline std::uint32_t packColor(const float color[4]) {
  const auto byte = [](float channel) { return static_cast<std::uint32_t>(__glFloatToInt(channel * 255)) & 0xFF; };
  return byte(color[3]) << 24 | byte(color[0]) << 16 | byte(color[1]) << 8 | byte(color[2]);
}
