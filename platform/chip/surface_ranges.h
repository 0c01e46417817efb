// The processor sees tiled buffers as if they were linear, within eight ranges of video memory that the display driver
// sets. Programs map that memory itself here. So a buffer in such a range lies as they see it, and it is the chip that
// is led to the place: a surface with the tiles of its range is a linear one.
#pragma once

#include "platform/chip/registers.h"
#include "platform/chip/tiling.h"

namespace chip {

struct SurfacePlace {
  std::uint32_t address;
  Tiling tiling;
};
SurfacePlace placeInMemory(const Registers& registers, std::uint32_t address, const Layout& layout);

}  // namespace chip
