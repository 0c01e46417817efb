#include "client/state/coverage.h"

#include <GL/gl.h>
#include <gtest/gtest.h>

#include <vector>

#include "client/testing/test_context.h"

namespace {

// Software rasterisation is so slow that only draws that need it may use it.
TEST(PlaceRoad, UsesTheCpuOnlyWhereNecessary) {
  using enum PlaceRoad;
  TestContext test;
  test->options.smoothLineEmulation = true;
  const auto roads = [&] {
    return std::vector{placeRoad(test.get(), GL_POINTS), placeRoad(test.get(), GL_LINE_STRIP),
                       placeRoad(test.get(), GL_QUADS)};
  };
  glLineWidth(4);
  glEnable(GL_POINT_SMOOTH);
  EXPECT_EQ(roads(), (std::vector{chip, chip, chip}));
  test->attribs.enables.flags.set(ENABLE_POSITION_THROUGH_TEX_COORD, true);
  EXPECT_EQ(roads(), (std::vector{processor, quadrangles, chip}));
  glPolygonMode(GL_BACK, GL_LINE);
  EXPECT_EQ(roads(), (std::vector{processor, quadrangles, quadrangles}));
  glPolygonMode(GL_FRONT, GL_POINT);
  EXPECT_EQ(roads(), (std::vector{processor, quadrangles, processor}));
  glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
  glDisable(GL_POINT_SMOOTH);
  glLineStipple(1, 0x0F0F);
  glEnable(GL_LINE_STIPPLE);
  EXPECT_EQ(roads(), (std::vector{chip, processor, chip}));
  glLineWidth(1);
  EXPECT_EQ(roads(), (std::vector{chip, chip, chip}));
  glEnable(GL_LINE_SMOOTH);
  EXPECT_EQ(roads(), (std::vector{chip, processor, chip}));
}

}  // namespace
