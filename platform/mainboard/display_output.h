// What comes out of the machine's display connectors: the controller's buffer with the scaler's picture above it, its
// colours through the table, and the cursor.
#pragma once

#include <array>

#include "platform/chip/scan_out.h"

// What a program reads through index registers.
struct DisplayTables {
  std::array<std::uint32_t, 256> colours;  // of the controller: 0xRRGGBB for each level
  std::uint32_t scalerClock;               // PLL register 8
};

// Black while the display is dark; empty when the controller shows nothing.
chip::ScreenPicture displayOutput(const chip::Registers& registers, const chip::Memory& memory,
                                  const DisplayTables& tables, unsigned controller);
