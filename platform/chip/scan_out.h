// The image that a display controller scans out.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/chip/gpu_memory.h"
#include "platform/chip/register_aperture.h"

namespace chip {

struct ScreenPicture {
  std::uint32_t width = 0, height = 0;
  std::vector<std::uint32_t> pixels;  // 0xRRGGBB, row by row
};
// Controller 0 or 1: its frame buffer with the cursor. Empty: it shows nothing, or its buffer is outside of memory.
ScreenPicture scanOut(const Registers& registers, const Memory& memory, unsigned controller);

// The same in two steps, because video scaler and colour table come between them.
ScreenPicture scanOutBuffer(const Registers& registers, const Memory& memory, unsigned controller);
void addCursor(const Registers& registers, const Memory& memory, unsigned controller, ScreenPicture& picture);

}  // namespace chip
