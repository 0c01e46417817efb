// Registers that are accessed through a pair of index and data registers.
#pragma once

#include <array>
#include <cstdint>

namespace chip {

struct WindowState {
  std::array<std::uint32_t, 64> clocks{};
  std::array<std::uint32_t, 256> memoryController{}, northBridge{}, busInterface{};
};

}  // namespace chip
