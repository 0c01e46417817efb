// The images of stipple textures, measured as coverage: a disc, a line, a pattern.
#include <gtest/gtest.h>

#include <numbers>
#include <numeric>
#include <vector>

#include "client/chip/programs/aa_stipple.h"
#include "client/core/gl_zox.h"

namespace {

struct Picture {
  Picture(int width, int height)
      : texels(static_cast<std::size_t>(width * height), 7), slice{texels.data(), width, height} {}
  int at(int x, int y) const { return texels[static_cast<std::size_t>(y * slice.width + x)]; }
  double sum() const { return std::accumulate(texels.begin(), texels.end(), 0.0) / 255; }
  std::vector<std::uint8_t> texels;
  StippleSlice slice;
};

TEST(StippleSlices, PointsAreDiscsOfTheirSize) {
  constexpr int grid = 12;
  for (const float size : {1.0f, 1.3f, 1.9f, 4.0f, 9.5f}) {
    const int half = static_cast<int>(grid * (size + 1) / 2), across = 4 * half;
    Picture picture(512, 1024);
    float scale[2];
    __TavikAAStippleFillPointSlice(
        picture.slice, {.grid = grid, .points = true, .smoothEdge = true, .pointHalf = half, .pointSize = size}, scale);
    EXPECT_FLOAT_EQ(scale[0], static_cast<float>(across) / 512);
    EXPECT_FLOAT_EQ(scale[1], static_cast<float>(across) / 1024);
    const double texelsPerPixel = 2 * grid, pixels = picture.sum() / (texelsPerPixel * texelsPerPixel);
    EXPECT_NEAR(pixels, std::numbers::pi * double{size} * size / 4, 0.03 * size) << size;
    EXPECT_EQ(picture.at(0, 0), 0);
    EXPECT_EQ(picture.at(across, across / 2), 0);
    for (int i = 0; i < across / 2; ++i)
      EXPECT_EQ(picture.at(i, across / 2), picture.at(across - 1 - i, across / 2 - 1));
  }
}

TEST(StippleSlices, LinesHaveTheirProfileWhereThePatternHasBits) {
  Picture hard(4, 16);
  float scale;
  __TavikAAStippleFillLineSlice(hard.slice, {.stippledLines = true, .lineHalf = 6, .linePattern = 0x80FF}, scale);
  EXPECT_EQ(scale, 1);
  for (int y = 0; y < 16; ++y) EXPECT_EQ(hard.at(3, y), y < 8 || y == 15 ? 255 : 0) << y;

  constexpr int grid = 12, width = 3;
  for (const bool nicest : {false, true}) {
    const int half = grid * (width + (nicest ? 2 : 1)) / 2, across = 4 * half;
    Picture smooth(128, 32);
    __TavikAAStippleFillLineSlice(
        smooth.slice,
        {.smoothLines = true, .nicestLines = nicest, .lineHalf = half, .lineWidth = width, .linePattern = 0xFFFE},
        scale);
    EXPECT_FLOAT_EQ(scale, static_cast<float>(across) / 128);
    EXPECT_EQ(smooth.at(across / 2, 1), 0);
    EXPECT_EQ(smooth.at(across / 2, 2), 255);
    EXPECT_EQ(smooth.at(0, 2), 0);
    EXPECT_NEAR(smooth.sum() / 30 / (2 * grid), width, 0.1) << nicest;
  }
}

TEST(StippleSlices, PolygonPatternsAreAlignedWithTheWindow) {
  StippleNeeds needs = {.polygons = true};
  needs.polygonPattern[0] = 1u << 31;  // the lower left pixel
  needs.polygonPattern[3] = 1;
  // A window of 100 rows, whose lowest one is the buffer's last.
  Picture picture(32, 64);
  __TavikAAStippleFillPolygonSlice(picture.slice, needs, {.y = -100 & 31});
  EXPECT_EQ(picture.sum(), 4);
  EXPECT_EQ(picture.at(0, 99 % 32 * 2), 255);
  EXPECT_EQ(picture.at(31, 96 % 32 * 2 + 1), 255);
  __TavikAAStippleFillPolygonSlice(picture.slice, needs, {.y = 0, .bottomUp = true});
  EXPECT_EQ(picture.at(0, 0), 255);
  EXPECT_EQ(picture.at(31, 6), 255);
}

}  // namespace
