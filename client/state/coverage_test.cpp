#include "client/state/coverage.h"

#include <GL/gl.h>
#include <gtest/gtest.h>

#include <vector>

#include "client/testing/test_context.h"

namespace {

// Software rasterisation is so slow that only draws that need it may use it.
TEST(CoveragePath, UsesTheCpuOnlyWhereNecessary) {
  using enum CoveragePath;
  TestContext test;
  test->options.smoothLineEmulation = true;
  const auto paths = [&] {
    return std::vector{coveragePath(test.get(), GL_POINTS), coveragePath(test.get(), GL_LINE_STRIP),
                       coveragePath(test.get(), GL_QUADS)};
  };
  glLineWidth(4);
  glEnable(GL_POINT_SMOOTH);
  EXPECT_EQ(paths(), (std::vector{chip, chip, chip}));
  test->attribs.enables.flags.set(ENABLE_POSITION_THROUGH_TEX_COORD, true);
  EXPECT_EQ(paths(), (std::vector{cpu, quads, chip}));
  glPolygonMode(GL_BACK, GL_LINE);
  EXPECT_EQ(paths(), (std::vector{cpu, quads, quads}));
  glPolygonMode(GL_FRONT, GL_POINT);
  EXPECT_EQ(paths(), (std::vector{cpu, quads, cpu}));
  glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
  glDisable(GL_POINT_SMOOTH);
  glLineStipple(1, 0x0F0F);
  glEnable(GL_LINE_STIPPLE);
  EXPECT_EQ(paths(), (std::vector{chip, cpu, chip}));
  glLineWidth(1);
  EXPECT_EQ(paths(), (std::vector{chip, chip, chip}));
  glEnable(GL_LINE_SMOOTH);
  EXPECT_EQ(paths(), (std::vector{chip, cpu, chip}));
}

}  // namespace
