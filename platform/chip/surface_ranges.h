// Within eight ranges of video memory, set up by the display driver, the CPU sees tiled buffers as linear ones. Here
// programs map video memory itself. So buffers in these ranges are stored as the CPU sees them, and the chip's accesses
// are converted instead: a surface with the tiling of its range is accessed as a linear one.
#pragma once

#include "platform/chip/register_aperture.h"
#include "platform/chip/tiling.h"

namespace chip {

struct SurfacePlace {
  std::uint32_t address;
  Tiling tiling;
};
SurfacePlace convertSurfaceRange(const Registers& registers, std::uint32_t address, const Layout& layout);

}  // namespace chip
