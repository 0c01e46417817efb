// The CPU and the chip must agree on every byte, so the chip model is the reference.
#include "client/chip/buffers/tiled_address.h"

#include <gtest/gtest.h>

#include <vector>

#include "client/context/entry/drawable.h"
#include "platform/chip/tiling.h"

namespace {

TEST(TiledAddress, MatchesTheChip) {
  std::uint8_t* const base = reinterpret_cast<std::uint8_t*>(0x100000);
  for (const std::uint32_t flags : {0u, 1u, 2u, 3u, 4u, 5u})
    for (const std::uint32_t bytes : {1u, 2u, 4u, 8u, 16u}) {
      const bool square = flags & TILE_MICRO_SQUARE;
      if ((square && bytes != 2) || (flags & TILE_MICRO && bytes == 16)) {
        EXPECT_EQ(__TavikComputeTiledAddr(base, bytes, 256, flags, 1, 1), nullptr) << flags << ' ' << bytes;
        continue;
      }
      const std::uint32_t code = square ? 6 + (flags & 1) : flags;
      const chip::Layout layout{chip::tilingOf(code, bytes), 512 * bytes};
      for (std::uint32_t y = 0; y < 70; ++y)
        for (std::uint32_t x = 0; x < 512; x += 1 + x % 3)
          ASSERT_EQ(__TavikComputeTiledAddr(base, bytes, 512, flags, x, y) - base, layout.place(x * bytes, y))
              << flags << ' ' << bytes << ": " << x << ", " << y;
    }
}

TEST(TiledAddress, MappedPixelsFillTheirMemoryExactly) {
  constexpr int width = 1024, height = 768;
  GLDrawable drawable{};
  DrawBuf buffer{};
  buffer.windowSized = true;
  buffer.bytesPerPixel = 4;
  buffer.pitchPixels = width;
  buffer.tileFlags = TILE_MICRO;
  buffer.cpuBase = reinterpret_cast<std::uint8_t*>(0x100000);
  buffer.mapping = {{0x22C05330, 0x2847E965, 0xF3, 1, 0x200000, 0x10000, 0x1000000}};
  std::vector<bool> taken(width * height);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const auto place =
          static_cast<std::size_t>(__FerronFBMemoryMappingAddr(&drawable, &buffer, x, y) - buffer.cpuBase);
      ASSERT_LT(place, width * height * 4u);
      ASSERT_EQ(place % 4, 0u);
      ASSERT_FALSE(taken[place / 4]) << x << ", " << y;
      taken[place / 4] = true;
    }
}

}  // namespace
