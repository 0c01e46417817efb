#include "client/context/pixel/stipple_image.h"

namespace {

struct BitPlace {
  std::size_t byte;
  std::uint8_t mask;
};

// Calls `visit(x, y, place)` for each bit, with its place in the application's image.
void eachBit(const PixelStoreModes& modes, auto visit) {
  const std::size_t width = modes.rowLength > 0 ? modes.rowLength : 32;
  const std::size_t alignment = modes.alignment;
  const std::size_t rowBytes = (width + 8 * alignment - 1) / (8 * alignment) * alignment;
  for (int y = 0; y < 32; ++y) {
    for (int x = 0; x < 32; ++x) {
      const std::size_t column = std::size_t(modes.skipPixels) + x;
      const int bit = column % 8;
      visit(x, y,
            BitPlace{(modes.skipRows + y) * rowBytes + column / 8,
                     std::uint8_t(modes.lsbFirst ? 1 << bit : 0x80 >> bit)});
    }
  }
}

}  // namespace

void unpackStipple(const PixelStoreModes& modes, const GLubyte* image, std::uint8_t (&pattern)[32][4]) {
  eachBit(modes, [&](int x, int y, BitPlace place) {
    const std::uint8_t mask = 0x80 >> (x & 7);
    std::uint8_t& byte = pattern[y][x / 8];
    byte = image[place.byte] & place.mask ? byte | mask : byte & ~mask;
  });
}

void packStipple(const PixelStoreModes& modes, const std::uint8_t (&pattern)[32][4], GLubyte* image) {
  eachBit(modes, [&](int x, int y, BitPlace place) {
    GLubyte& byte = image[place.byte];
    byte = pattern[y][x / 8] & 0x80 >> (x & 7) ? byte | place.mask : byte & ~place.mask;
  });
}
