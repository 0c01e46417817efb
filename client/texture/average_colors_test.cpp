#include "client/texture/average_colors.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <vector>

#include "client/context/texture/texture_levels.h"
#include "client/testing/test_context.h"

namespace {

using Color = std::array<int, 4>;

Color averageOf(const TextureLevel& level) {
  Color color;
  for (std::size_t i = 0; i < 4; i++) color[i] = level.average.channel[i];
  return color;
}

// The sums are shifted right by the logarithm of the size, which is exact for powers of two.
TEST(AverageColors, OfEachLayout) {
  struct {
    const char* what;
    AverageProc average;
    int width, height;
    std::vector<std::uint8_t> image;
    Color expected;
  } cases[] = {
      {"one texel", __glAverageColorBGRA8, 1, 1, {10, 20, 30, 40}, {30, 20, 10, 40}},
      {"unused fourth byte", __glAverageColorRGBX8, 1, 2, {10, 20, 30, 40, 20, 40, 60, 80}, {15, 30, 45, 255}},
      {"three bytes", __glAverageColorBGR8, 2, 1, {0, 2, 4, 10, 12, 14}, {9, 7, 5, 255}},
      {"width 3 counts as 2", __glAverageColorRGB8, 3, 1, {255, 0, 1, 255, 0, 1, 255, 0, 1}, {126, 0, 1, 255}},
      {"one channel", __glAverageColor8, 2, 2, {1, 2, 3, 4}, {2, 0, 0, 0}},
      {"luminance and alpha", __glAverageColorLA8, 2, 1, {10, 100, 20, 200}, {15, 0, 0, 150}},
      {"565", __glAverageColorRGB565, 2, 1, {0x00, 0xF8, 0xE0, 0x07}, {15, 31, 0, 255}},
      {"4444", __glAverageColorARGB4444, 1, 1, {0x34, 0x12}, {2, 3, 4, 1}},
      {"1555 with different alpha", __glAverageColorARGB1555, 2, 1, {0x41, 0x8C, 0x41, 0x0C}, {3, 2, 1, 0}},
      {"DXT1", __glAverageColorRGB4, 4, 4, {0x00, 0xF8, 0x1F, 0x00, 0, 0, 0, 0}, {15, 0, 15, 255}},
      {"DXT3",
       __glAverageColorDXT3,
       4,
       4,
       {0x77, 0x77, 0x77, 0x77, 0x77, 0x77, 0x77, 0x77, 0x00, 0xF8, 0x1F, 0x00, 0, 0, 0, 0},
       {15, 0, 15, 7}},
      {"DXT5", __glAverageColorDXT5, 4, 4, {100, 50, 0, 0, 0, 0, 0, 0, 0x00, 0xF8, 0x1F, 0x00}, {15, 0, 15, 75}},
  };
  for (auto& now : cases) {
    now.image.resize(64);
    TextureLevel level{};
    level.image = now.image.data();
    level.innerWidth = now.width;
    level.innerHeight = now.height;
    level.widthLog2 = now.width / 2;  // for 1 to 4
    level.heightLog2 = now.height / 2;
    now.average(&level);
    EXPECT_TRUE(level.average.valid) << now.what;
    EXPECT_EQ(averageOf(level), now.expected) << now.what;
  }
}

struct TextureAverages : testing::Test {
  WholeContext ctx;
  TextureAverages() {
    ctx->options.analyseTextures = 1;
    ctx->procs.copyMemory = std::memcpy;
  }
  void define(int level, int red) {
    const int size = 4 >> level;
    const std::vector<std::array<std::uint8_t, 4>> texels(16, {static_cast<std::uint8_t>(red), 100, 100, 255});
    glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
  }
  bool areClose() {
    TextureObject* texture = __glLookUpTexture(ctx.get(), GL_TEXTURE_2D);
    EXPECT_TRUE(__glIsTextureConsistent(ctx.get(), texture));
    return texture->averagesClose;
  }
};

TEST_F(TextureAverages, MayDifferMoreInSmallerLevels) {
  const struct {
    int reds[3];
    bool close;
  } cases[] = {{{100, 107, 107}, true}, {{100, 108, 108}, false}, {{100, 100, 108}, true}, {{100, 100, 116}, false}};
  for (const auto& now : cases) {
    for (int level = 0; level < 3; level++) define(level, now.reds[level]);
    EXPECT_EQ(areClose(), now.close) << now.reds[1] << ", " << now.reds[2];
  }
}

TEST_F(TextureAverages, AreInvalidAfterPartialChanges) {
  for (int level = 0; level < 3; level++) define(level, 100);
  EXPECT_TRUE(areClose());
  const std::uint8_t texel[4] = {100, 100, 100, 255};
  glTexSubImage2D(GL_TEXTURE_2D, 1, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, texel);
  EXPECT_FALSE(areClose());
}

}  // namespace
