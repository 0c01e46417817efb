// Two chips on one board read the same stream and draw into the same memory, each its share of the image. Some packets
// write a register of only one of them; all other registers have the same value on both. Pixels that both would draw
// alike are drawn once.
#pragma once

#include <algorithm>
#include <vector>

#include "client/context/chip/registers.h"
#include "platform/chip/register_aperture.h"

namespace chip {

class SecondChip {
 public:
  // The registers that can differ: sample positions, tile configuration, scissor, and which pipes store their counters.
  static constexpr bool hasOwn(std::uint32_t address) {
    return address == REG_SAMPLE_POSITIONS || address == REG_SAMPLE_POSITIONS + 4 || address == REG_TILE_CONFIG ||
           address == REG_SCISSOR || address == REG_SCISSOR + 4 || address == REG_PASS_PIPES;
  }

  bool differs() const { return !own.empty(); }
  std::uint32_t read(const Registers& registers, std::uint32_t address) const {
    for (const Value& value : own)
      if (value.address == address) return value.value;
    return registers.read(address);
  }
  void keep(std::uint32_t address, std::uint32_t value) {
    release(address, address);
    own.push_back({address, value});
  }
  // For a write that applies to both chips: their values are equal again.
  void release(std::uint32_t first, std::uint32_t last) {
    std::erase_if(own, [=](const Value& value) { return value.address >= first && value.address <= last; });
  }

  bool writes = false;  // the current packet is for the second chip only
  bool semaphore = false;

 private:
  struct Value {
    std::uint32_t address, value;
  };
  std::vector<Value> own;
};

}  // namespace chip
