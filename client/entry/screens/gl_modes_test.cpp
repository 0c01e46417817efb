#include "client/context/entry/gl_modes.h"

#include <gtest/gtest.h>

namespace {

GLModes format(std::uint8_t flags, int red, int green, int blue, int alpha) {
  DRIModes source{};
  source.flags = flags;
  source.redSize = red, source.greenSize = green, source.blueSize = blue, source.alphaSize = alpha;
  GLModes modes;
  tnxX11FormatGLModes(&modes, &source);
  return modes;
}

TEST(GLModes, MasksFollowThePixelLayout) {
  const GLModes small = format(1, 5, 6, 5, 0), full = format(1, 8, 8, 8, 8), wide = format(1, 16, 16, 16, 16);
  EXPECT_EQ(small.redMask, 0xF800u);
  EXPECT_EQ(small.greenMask, 0x7E0u);
  EXPECT_EQ(small.blueMask, 0x1Fu);
  EXPECT_EQ(small.alphaMask, 0u);
  EXPECT_EQ(full.alphaMask, 0xFF000000u);
  EXPECT_EQ(wide.greenMask, 0xFFFF0000u);
  EXPECT_EQ(format(1, 32, 32, 32, 32).redMask, ~0u);
}

TEST(GLModes, SampleCount) {
  EXPECT_EQ(format(0x49, 8, 8, 8, 8).samples, 4);
  EXPECT_EQ(format(0x41, 8, 8, 8, 8).samples, 1);
}

}  // namespace
