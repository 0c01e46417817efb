// The last step of every 2D operation: raster operation and plane mask, for pixels of one row of the destination.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "platform/chip/blit_clip.h"
#include "platform/chip/chip.h"
#include "platform/chip/tiling.h"

namespace chip {

constexpr std::uint32_t longestRun = 1024;  // pixels
using PixelRow = std::array<std::byte, 4 * longestRun>;

// A mapped part of a surface.
struct BlitSurface {
  std::uint32_t address = 0;
  Layout layout{Tiling::linear, 0};
  unsigned pixelBytes = 0;
  std::uint64_t first = 0;  // offset in the surface at which the mapped part starts
  MemoryView view;

  void setLocation(const Registers& registers, std::uint32_t start, const Layout& tiles);
  // First draws pending primitives that access these bytes.
  bool map(Chip& chip, const Rectangle& part, MemoryView::Access access);
  void read(std::uint32_t x, std::uint32_t y, std::byte* to, std::uint32_t pixels) const {
    layout.readRow(view.data(), first, x * pixelBytes, y, to, pixels * pixelBytes);
  }
};

struct Painter {
  BlitSurface target;
  std::uint8_t rasterOperation;  // result bit = bit (4 pattern + 2 source + destination)
  bool allPlanes;
  PixelRow planes;  // the plane mask, repeated for each pixel

  bool needsSource() const { return (rasterOperation >> 2 & 0x33) != (rasterOperation & 0x33); }
  // `keep`: true for pixels that are not written; null: all are.
  void paint(std::uint32_t x, std::uint32_t y, std::uint32_t pixels, const std::byte* source, const std::byte* pattern,
             const bool* keep) const;
};

// Repeats one pixel value over the whole row.
void fillRow(PixelRow& row, std::uint32_t value, unsigned pixelBytes);

}  // namespace chip
