// State of the 2D engine that is not in registers.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace chip {

struct Corner {
  std::int32_t x, y;
  // The registers hold y in the high half.
  explicit Corner(std::uint32_t word) : x(static_cast<std::int16_t>(word)), y(static_cast<std::int16_t>(word >> 16)) {}
};

struct BlitState {
  // While `open`, the host sends the pixels of this rectangle through the data port.
  struct Upload {
    bool open = false;
    Corner corner{0};
    std::uint32_t width = 0, height = 0;
    std::size_t bytes = 0;  // of the whole rectangle
    std::vector<std::byte> data;
  } upload;
  std::array<std::uint16_t, 256> palette{};  // 5-6-5 colours
  std::uint32_t linePhase = 0;
};

}  // namespace chip
