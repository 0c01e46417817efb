// Two chips on one board read one stream and draw into one memory, each its share of the picture. A packet for one of
// them alone gives it a value of its own for a register; all others hold the same on both. What both would draw the
// same is drawn once.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/chip/registers.h"

namespace chip {

class SecondChip {
 public:
  // Sample positions, tile configuration, scissor, and the pipes that answer for their counters.
  static constexpr bool hasOwn(std::uint32_t address) {
    return address == 0x4010 || address == 0x4014 || address == 0x4018 || address == 0x43E0 || address == 0x43E4 ||
           address == 0x42C8;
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
  // Both have got a new value.
  void release(std::uint32_t first, std::uint32_t last) {
    std::erase_if(own, [=](const Value& value) { return value.address >= first && value.address <= last; });
  }

  bool writes = false;  // the packet at hand is for it alone
  bool semaphore = false;

 private:
  struct Value {
    std::uint32_t address, value;
  };
  std::vector<Value> own;
};

}  // namespace chip
