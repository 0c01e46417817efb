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
  // Whether programs may wake it without asking the kernel.
  void (*openBell)(bool open);
  // The display driver names the page table through index and data registers, which a plain store cannot work either.
  // The table's address and the first and last address behind it are the chip's.
  void (*usePageTable)(std::uint32_t table, std::uint32_t first, std::uint32_t last);
};

extern Card card;

constexpr std::uint32_t agpBase = 0xE0000000, agpMegabytes = 128;

}  // namespace machine
