#include "platform/chip/scan_out.h"

#include "platform/chip/tiling.h"

namespace chip {

namespace {

struct ControllerRegisters {
  std::uint32_t width, height, pixelType, frameBuffer, start, pitch, layout, tiledOrigin;
};
constexpr ControllerRegisters controllers[2] = {{0x200, 0x208, 0x50, 0x23C, 0x224, 0x22C, 0x228, 0x350},
                                                {0x300, 0x308, 0x3F8, 0x33C, 0x324, 0x32C, 0x328, 0x358}};

std::uint32_t widen(std::uint32_t value, unsigned bits) { return value * 255 / ((1u << bits) - 1); }

std::uint32_t colourOf(std::uint32_t pixel, std::uint32_t type) {
  switch (type) {
    case 3:
      return widen(pixel >> 10 & 31, 5) << 16 | widen(pixel >> 5 & 31, 5) << 8 | widen(pixel & 31, 5);
    case 4:
      return widen(pixel >> 11, 5) << 16 | widen(pixel >> 5 & 63, 6) << 8 | widen(pixel & 31, 5);
    case 2:
      return pixel * 0x010101;
    default:
      return pixel & 0xFFFFFF;
  }
}

}  // namespace

ScreenPicture scanOut(const Registers& registers, const Memory& memory, unsigned controller) {
  const ControllerRegisters& at = controllers[controller];
  const std::uint32_t type = registers.read(at.pixelType) >> 8 & 15;
  constexpr std::uint8_t sizes[16] = {0, 0, 1, 2, 2, 3, 4};
  const unsigned pixelBytes = sizes[type];
  ScreenPicture picture;
  picture.width = ((registers.read(at.width) >> 16 & 0x1FF) + 1) * 8;
  picture.height = (registers.read(at.height) >> 16 & 0xFFF) + 1;

  const std::uint32_t layoutWord = registers.read(at.layout);
  const std::uint32_t tiling = (layoutWord >> 15 & 1) | (layoutWord >> 13 & 1) << 1;  // macro, micro
  const Layout layout{tilingOf(tiling, pixelBytes), (registers.read(at.pitch) & 0x7FF) * 8 * pixelBytes};
  std::uint32_t start = registers.read(at.frameBuffer) + registers.read(at.start);
  std::uint32_t x = 0, y = 0;
  if (tiling != 0) {
    // The start names a tile; the place inside it is given beside it, as pixels or as line and byte column.
    const std::uint32_t origin = registers.read(at.tiledOrigin);
    x = origin ? origin & 0xFFFF : pixelBytes ? (start & 0xFF) / pixelBytes : 0;
    y = origin ? origin >> 16 : start >> 8 & 7;
    start &= ~2047u;
  }
  if (pixelBytes == 0) return {};
  const Layout::Range range = layout.touched(x * pixelBytes, y, (x + picture.width) * pixelBytes, y + picture.height);
  if (start + range.end > std::uint64_t{1} << 32) return {};
  const MemoryView view(memory, static_cast<std::uint32_t>(start + range.first), range.end - range.first,
                        MemoryView::readOnly);
  if (!view) return {};
  picture.pixels.reserve(std::size_t{picture.width} * picture.height);
  std::vector<std::byte> row(std::size_t{picture.width} * pixelBytes);
  for (std::uint32_t line = 0; line < picture.height; ++line) {
    layout.readRow(view.data(), range.first, x * pixelBytes, y + line, row.data(),
                   static_cast<std::uint32_t>(row.size()));
    for (std::uint32_t column = 0; column < picture.width; ++column) {
      std::uint32_t pixel = 0;
      std::memcpy(&pixel, &row[std::size_t{column} * pixelBytes], pixelBytes);
      picture.pixels.push_back(colourOf(pixel, type));
    }
  }
  return picture;
}

}  // namespace chip
