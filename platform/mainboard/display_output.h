// The image at the machine's display connectors: the controller's frame buffer, the overlay scaler's image, the colour
// table and the pointer.
#pragma once

#include <array>
#include <vector>

#include "platform/chip/scan_out.h"

// Tables that programs access through index registers.
struct DisplayTables {
  std::array<std::uint32_t, 256> colours;  // of the controller: 0xRRGGBB for each level
  std::uint32_t scalerClock;               // value of pllClocks1
};

// A pointer that the X server draws itself, for cards without a hardware cursor.
struct SoftwarePointer {
  int left = 0, top = 0, width = 0;
  std::vector<std::uint32_t> pixels;  // 0xAARRGGBB row by row, opaque or transparent
};
void addPointer(const SoftwarePointer& pointer, chip::ScreenPicture& picture);

// Black: the display is blanked. Empty: the controller shows nothing.
chip::ScreenPicture displayOutput(const chip::Registers& registers, const chip::Memory& memory,
                                  const DisplayTables& tables, unsigned controller,
                                  const SoftwarePointer& pointer = {});
