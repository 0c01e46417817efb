#include <GL/gl.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"

namespace {

struct Get : testing::Test {
  TestContext test;
  GLint integer(GLenum pname) {
    GLint values[16] = {};
    glGetIntegerv(pname, values);
    return values[0];
  }
};

TEST_F(Get, ConvertsByValueType) {
  const float color[4] = {1, 0, -1, 0.5f};
  std::copy_n(color, 4, test->attribs.current.color);
  GLint scaled[4];
  glGetIntegerv(GL_CURRENT_COLOR, scaled);
  EXPECT_EQ(scaled[0], 2147482496);
  EXPECT_EQ(scaled[1], 0);
  EXPECT_EQ(scaled[2], -2147482496);
  EXPECT_EQ(scaled[3], 1073741248);

  glAlphaFunc(GL_LESS, 0.5f);
  EXPECT_EQ(integer(GL_ALPHA_TEST_REF), 1);
  glAlphaFunc(GL_LESS, 0.49f);
  EXPECT_EQ(integer(GL_ALPHA_TEST_REF), 0);

  test->attribs.fog.density = std::numeric_limits<float>::quiet_NaN();
  GLboolean truth = GL_FALSE;
  glGetBooleanv(GL_FOG_DENSITY, &truth);
  EXPECT_TRUE(truth);

  GLdouble range[2];
  glGetDoublev(GL_ALIASED_POINT_SIZE_RANGE, range);
  EXPECT_EQ(range[0], test->limits.aliasedPointSizeMin);

  const GLfloat environment[4] = {1, 0.5f, 0, 1};
  std::copy_n(environment, 4, test->attribs.texture.unit[0].env.color);
  __glim_GetTexEnviv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, scaled);
  EXPECT_EQ(scaled[1], 1073741248);
}

// Set through the call, read back through the query.
TEST_F(Get, ReturnsSetValues) {
  struct Case {
    GLenum pname;
    GLint expected;
  };
  glDepthFunc(GL_GEQUAL), glStencilMask(0xFFFF), glStencilFunc(GL_NOTEQUAL, 3, 7), glCullFace(GL_FRONT);
  glFrontFace(GL_CW), glBlendFunc(GL_DST_COLOR, GL_SRC_COLOR), glLineStipple(3, 0xFFFF), glShadeModel(GL_FLAT);
  glFogi(GL_FOG_MODE, GL_LINEAR), glHint(GL_FOG_HINT, GL_NICEST), glLogicOp(GL_XOR), glClearStencil(9);
  glDrawBuffer(GL_FRONT_LEFT), glDrawBuffer(GL_FRONT);  // one buffer, by two names
  glPolygonMode(GL_BACK, GL_LINE), glLightModeli(GL_LIGHT_MODEL_COLOR_CONTROL, GL_SEPARATE_SPECULAR_COLOR);
  const Case cases[] = {
      {GL_DEPTH_FUNC, GL_GEQUAL},
      {GL_STENCIL_WRITEMASK, 255},
      {GL_STENCIL_FUNC, GL_NOTEQUAL},
      {GL_STENCIL_REF, 3},
      {GL_STENCIL_VALUE_MASK, 7},
      {GL_CULL_FACE_MODE, GL_FRONT},
      {GL_FRONT_FACE, GL_CW},
      {GL_BLEND_SRC, GL_DST_COLOR},
      {GL_BLEND_DST_ALPHA, GL_SRC_COLOR},
      {GL_LINE_STIPPLE_PATTERN, 0xFFFF},
      {GL_LINE_STIPPLE_REPEAT, 3},
      {GL_SHADE_MODEL, GL_FLAT},
      {GL_FOG_MODE, GL_LINEAR},
      {GL_FOG_HINT, GL_NICEST},
      {GL_LOGIC_OP_MODE, GL_XOR},
      {GL_STENCIL_CLEAR_VALUE, 9},
      {GL_POLYGON_MODE, GL_FILL},
      {GL_DRAW_BUFFER, GL_FRONT},
      {GL_LIGHT_MODEL_COLOR_CONTROL, GL_SEPARATE_SPECULAR_COLOR},
      {GL_MAX_LIGHTS, 8},
      {GL_MAX_TEXTURE_UNITS, 8},
      {GL_DOUBLEBUFFER, 1},
  };
  for (const Case& c : cases) EXPECT_EQ(integer(c.pname), c.expected) << std::hex << c.pname;
  EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));

  glColorMask(1, 0, 1, 0);
  GLboolean mask[4];
  glGetBooleanv(GL_COLOR_WRITEMASK, mask);
  EXPECT_TRUE(mask[0] && !mask[1] && mask[2] && !mask[3]);

  GLubyte pattern[128], read[128];
  for (int i = 0; i < 128; ++i) pattern[i] = GLubyte(i * 7);
  glPolygonStipple(pattern);
  glGetPolygonStipple(read);
  EXPECT_EQ(std::memcmp(pattern, read, sizeof read), 0);
}

TEST_F(Get, ErrorsWriteNothing) {
  GLint value = 1234;
  const auto refused = [&](GLenum error, auto call) {
    call();
    EXPECT_EQ(glGetError(), error);
    EXPECT_EQ(value, 1234);
  };
  refused(GL_INVALID_ENUM, [&] { glGetIntegerv(GL_LINE, &value); });
  refused(GL_INVALID_ENUM, [&] { glGetIntegerv(0, &value); });
  refused(GL_INVALID_ENUM, [&] { glGetIntegerv(GL_DRAW_BUFFER0 + 4, &value); });
  refused(GL_INVALID_ENUM, [&] { glGetIntegerv(GL_CONVOLUTION_1D, &value); });
  refused(GL_INVALID_ENUM, [&] { glGetIntegerv(GL_MAX_PN_TRIANGLES_TESSELATION_LEVEL_ZOX, &value); });
  refused(GL_INVALID_ENUM, [&] { glGetLightiv(GL_LIGHT0 + 8, GL_AMBIENT, &value); });
  refused(GL_INVALID_ENUM, [&] { glGetMaterialiv(GL_FRONT_AND_BACK, GL_AMBIENT, &value); });
  refused(GL_INVALID_ENUM, [&] { glGetTexEnviv(GL_TEXTURE_ENV, GL_TEXTURE_LOD_BIAS, &value); });
  test->attribs.texture.activeUnit = 8;
  refused(GL_INVALID_OPERATION, [&] { glGetIntegerv(GL_CURRENT_TEXTURE_COORDS, &value); });
  EXPECT_EQ(glGetString(GL_LINE), nullptr);
  EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM));
}

}  // namespace
