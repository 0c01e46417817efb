// The picture that a display controller shows.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/chip/memory.h"
#include "platform/chip/registers.h"

namespace chip {

struct ScreenPicture {
  std::uint32_t width = 0, height = 0;
  std::vector<std::uint32_t> pixels;  // 0xRRGGBB, row by row
};
// Controller 0 or 1: its buffer with the cursor. Empty when it shows nothing, or something outside of memory.
ScreenPicture scanOut(const Registers& registers, const Memory& memory, unsigned controller);

// The same in two steps, for what comes between them.
ScreenPicture scanOutBuffer(const Registers& registers, const Memory& memory, unsigned controller);
void addCursor(const Registers& registers, const Memory& memory, unsigned controller, ScreenPicture& picture);

}  // namespace chip
