// The graphics card in the machine, as its slot shows it.
#pragma once

#include <cstdint>

namespace machine {

struct Card {
  std::uint16_t deviceId;
  bool pciExpress;
  volatile std::uint32_t* registers;
  // The chip does not notice a plain store to its write index: this makes it look.
  void (*wake)();
};

extern Card card;

constexpr std::uint32_t agpBase = 0xE0000000, agpMegabytes = 128;

}  // namespace machine
