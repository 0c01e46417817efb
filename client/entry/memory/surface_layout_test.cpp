#include <gtest/gtest.h>

#include "client/context/entry/blit.h"
#include "client/context/entry/cmm_surface.h"

namespace {

TEST(SurfaceLayout, AlignsPitchAndHeight) {
  const struct {
    std::uint32_t width, height, bits, usage, tiling, pitch, rows;
  } cases[] = {
      {100, 100, 32, 0x600, 4, 512, 112}, {100, 100, 8, 0x600, 4, 256, 128},        {100, 1, 32, 0x300, 1, 400, 1},
      {3, 5, 15, 0x600, 1, 64, 5},        {100, 9, 32, 0x600 | 1 << 26, 1, 512, 9}, {10, 10, 16, 0x500, 1, 256, 16},
  };
  for (const auto& c : cases) {
    std::uint32_t pitch, rows;
    const std::uint32_t size =
        tnxX11AlignedSurfaceSize(c.width, c.height, c.bits, tnxX11PitchAlignment(c.usage, c.tiling),
                                 tnxX11HeightAlignment(c.usage, c.tiling, c.bits, 3), &pitch, &rows);
    EXPECT_EQ(pitch, c.pitch) << c.bits << ' ' << c.tiling;
    EXPECT_EQ(rows, c.rows) << c.bits << ' ' << c.tiling;
    EXPECT_EQ(size, pitch * rows);
  }
  std::uint32_t pitch, rows;
  EXPECT_EQ(tnxX11AlignedSurfaceSize(32768, 32768, 128, 256, 8, &pitch, &rows), ~0u) << "more than there can be";
  for (const std::uint32_t flags : {0u, 1u, 2u, 3u, 4u, 5u})
    EXPECT_EQ(tnxX11TilingModeToTileFlags(tnxX11CMMTileFlagsToTilingMode(flags)), flags);
}

TEST(CopyRegion, IsClippedToBothBuffers) {
  DrawBuf from{}, to{};
  from.width = from.height = 100;
  to.width = to.height = 50;
  SurfaceRectangle source{-10, 20, 90, 120}, destination{0, 0, 100, 100};
  EXPECT_TRUE(tnxX11RestrictCopyRegionToDrawable(&source, &destination, &from, &to));
  EXPECT_EQ(source.x0, 0);
  EXPECT_EQ(source.x1, 40);
  EXPECT_EQ(source.y0, 20);
  EXPECT_EQ(source.y1, 70);
  EXPECT_EQ(destination.x0, 10);
  EXPECT_EQ(destination.x1, 50);
  EXPECT_EQ(destination.y1, 50);
  source = {200, 0, 300, 10}, destination = {0, 0, 100, 10};
  EXPECT_FALSE(tnxX11RestrictCopyRegionToDrawable(&source, &destination, &from, &to));
}

}  // namespace
