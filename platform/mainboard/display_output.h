// What comes out of the machine's display connectors: the controller's buffer with the scaler's picture above it, its
// colours through the table, and the pointer.
#pragma once

#include <array>
#include <vector>

#include "platform/chip/scan_out.h"

// What a program reads through index registers.
struct DisplayTables {
  std::array<std::uint32_t, 256> colours;  // of the controller: 0xRRGGBB for each level
  std::uint32_t scalerClock;               // PLL register 8
};

// A pointer that the X server paints because the card shows none.
struct SoftwarePointer {
  int left = 0, top = 0, width = 0;
  std::vector<std::uint32_t> pixels;  // 0xAARRGGBB row by row, each covering or transparent
};
void addPointer(const SoftwarePointer& pointer, chip::ScreenPicture& picture);

// Black while the display is dark; empty when the controller shows nothing.
chip::ScreenPicture displayOutput(const chip::Registers& registers, const chip::Memory& memory,
                                  const DisplayTables& tables, unsigned controller,
                                  const SoftwarePointer& pointer = {});
