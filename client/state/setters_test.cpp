// Setters through the exported calls: what they store, what they reject, what they mark dirty.
#include <GL/gl.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <vector>

#include "client/dispatch/gl_routines.h"
#include "client/state/capabilities.h"
#include "client/testing/test_context.h"

namespace {

struct Refused {
  const char* what;
  GLenum error;
  std::function<void()> call;
};

TEST(Setters, RejectInvalidValuesWithoutChanges) {
  TestContext test;
  const Refused cases[] = {
      {"blend destination", GL_INVALID_ENUM, [] { glBlendFunc(GL_ONE, GL_SRC_ALPHA_SATURATE); }},
      {"blend source", GL_INVALID_ENUM, [] { glBlendFunc(0x1234, GL_ONE); }},
      {"depth function", GL_INVALID_ENUM, [] { glDepthFunc(GL_ALWAYS + 1); }},
      {"stencil operation", GL_INVALID_ENUM, [] { glStencilOp(GL_KEEP, GL_LEQUAL, GL_KEEP); }},
      {"logic operation", GL_INVALID_ENUM, [] { glLogicOp(GL_SET + 1); }},
      {"line width", GL_INVALID_VALUE, [] { glLineWidth(0); }},
      {"point size", GL_INVALID_VALUE, [] { glPointSize(-1); }},
      {"polygon mode", GL_INVALID_ENUM, [] { glPolygonMode(GL_LEFT, GL_LINE); }},
      {"attenuation as one value", GL_INVALID_ENUM,
       [] { __glim_PointParameterfEXT(GL_POINT_DISTANCE_ATTENUATION, 1); }},
      {"hint", GL_INVALID_ENUM, [] { glHint(GL_FOG_HINT, 0x1234); }},
      {"aux buffer", GL_INVALID_OPERATION, [] { glDrawBuffer(GL_AUX0); }},
      {"light", GL_INVALID_ENUM, [] { glLightf(GL_LIGHT0 + 8, GL_SPOT_CUTOFF, 45); }},
      {"cutoff", GL_INVALID_VALUE, [] { glLighti(GL_LIGHT0, GL_SPOT_CUTOFF, 95); }},
      {"negative exponent", GL_INVALID_VALUE, [] { glLighti(GL_LIGHT0, GL_SPOT_EXPONENT, -1); }},
      {"shininess", GL_INVALID_VALUE, [] { glMaterialf(GL_FRONT, GL_SHININESS, 129); }},
      {"fog colour as one value", GL_INVALID_ENUM, [] { glFogi(GL_FOG_COLOR, 1); }},
      {"render mode without a buffer", GL_INVALID_OPERATION, [] { glRenderMode(GL_FEEDBACK); }},
      {"capability", GL_INVALID_ENUM, [] { glEnable(GL_LINE); }},
      {"client array", GL_INVALID_ENUM, [] { glEnableClientState(GL_BLEND); }},
  };
  const AttribState before = test->attribs;
  for (const Refused& refused : cases) {
    refused.call();
    EXPECT_EQ(test->misc.error, refused.error) << refused.what;
    test->misc.error = 0;
    EXPECT_EQ(std::memcmp(&before, &test->attribs, sizeof before), 0) << refused.what;
  }
  EXPECT_NE(test->misc.renderMode, GLenum(GL_FEEDBACK));

  test->dirty.inBeginEnd = 1;
  glDepthFunc(GL_GREATER);
  glEnable(GL_BLEND);
  EXPECT_EQ(test->misc.error, GLenum(GL_INVALID_OPERATION));
  EXPECT_EQ(std::memcmp(&before, &test->attribs, sizeof before), 0);
}

TEST(Setters, UpdateDerivedValues) {
  TestContext test;
  const AttribState& state = test->attribs;

  glStencilMask(~0u);
  __glim_StencilMaskSeparate(GL_BACK, 0x0F);
  EXPECT_TRUE(state.stencil.stencilFlags & STENCIL_MASKS_DIFFER);
  glStencilFunc(GL_LESS, 1000, ~0u);
  EXPECT_EQ(state.stencil.ref[0], 255);
  glStencilOp(GL_KEEP, GL_INCR_WRAP, GL_KEEP);
  EXPECT_FALSE(state.stencil.stencilFlags & (STENCIL_FRONT_OPS | STENCIL_BACK_OPS));
  glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
  EXPECT_TRUE(state.stencil.stencilFlags & STENCIL_FRONT_OPS);

  glLineWidth(2.4f);
  EXPECT_EQ(state.line.aliasedWidth, 2);
  glLineStipple(65537, 0xAAAA);
  EXPECT_EQ(state.line.stippleRepeat, 256);
  __glim_PointParameterfEXT(GL_POINT_SIZE_MAX, 64);
  glPointSize(4);
  EXPECT_EQ(state.point.aliasedSize, 4);

  // The colour mask is kept while no buffer is drawn to.
  glDrawBuffer(GL_BACK);
  glColorMask(0, 1, 0, 2);
  glDrawBuffer(GL_NONE);
  EXPECT_EQ(state.colorBuffer.colorMaskBits(), 0u);
  glColorMask(1, 0, 0, 0);
  glDrawBuffer(GL_BACK);
  EXPECT_EQ(state.colorBuffer.colorMaskBits(), 1u);

  // A separate alpha factor does not hide behind an unchanged colour factor.
  __glim_BlendFuncSeparateEXT(GL_ONE, GL_ZERO, GL_ZERO, GL_ONE);
  glBlendFunc(GL_ONE, GL_ZERO);
  EXPECT_EQ(state.colorBuffer.blendSrcAlpha, GLenum(GL_ONE));
}

TEST(Setters, AlphaTableHoldsTheFunction) {
  TestContext test;
  glAlphaFunc(GL_GEQUAL, 0.5f);
  __glValidateAlphaTest(test.get());
  const std::uint8_t* table = test->misc.fragment.alphaTestTable;
  EXPECT_EQ(table[127], 0);
  EXPECT_EQ(table[128], 1);  // the nearest level, as the chip has it
  glAlphaFunc(GL_NOTEQUAL, 1);
  __glValidateAlphaTest(test.get());
  EXPECT_EQ(table[0], 1);
  EXPECT_EQ(table[255], 0);
  std::free(test->misc.fragment.alphaTestTable);
}

TEST(Setters, PolygonStippleFollowsTheUnpackModes) {
  TestContext test;
  GLubyte image[34 * 8] = {};
  test->pixel.unpack.rowLength = 64;
  test->pixel.unpack.skipRows = 1;
  test->pixel.unpack.skipPixels = 3;
  test->pixel.unpack.lsbFirst = true;
  image[8] = 0x08;  // row 1, pixel 3
  glPolygonStipple(image);
  EXPECT_EQ(test->misc.raster.stippleWords[0], 0x80000000u);
  EXPECT_TRUE(test->misc.raster.stippleHasHoles);
}

TEST(Enables, CancelWhenToggledWithinAFrame) {
  TestContext test;
  const DelayedSet none{};
  glEnable(GL_BLEND);
  EXPECT_EQ(test->dirty.delayedEnables.enabled.capabilities, std::uint32_t(DELAY_BLEND));
  glDisable(GL_BLEND);
  EXPECT_EQ(std::memcmp(&test->dirty.delayedEnables.enabled, &none, sizeof none), 0);
  EXPECT_EQ(std::memcmp(&test->dirty.delayedEnables.disabled, &none, sizeof none), 0);
  EXPECT_FALSE(glIsEnabled(GL_BLEND));

  glEnable(GL_VERTEX_ARRAY);
  EXPECT_TRUE(glIsEnabled(GL_VERTEX_ARRAY));
  glDisableClientState(GL_VERTEX_ARRAY);
  EXPECT_FALSE(glIsEnabled(GL_VERTEX_ARRAY));
}

TEST(Enables, EveryCapabilityReturnsItsSetting) {
  TestContext test;
  std::vector<GLenum> capabilities = {
      GL_TEXTURE_1D, GL_TEXTURE_2D,  GL_TEXTURE_3D,    GL_TEXTURE_CUBE_MAP, GL_TEXTURE_GEN_S,       GL_TEXTURE_GEN_Q,
      GL_LIGHT7,     GL_CLIP_PLANE5, GL_MAP1_VERTEX_3, GL_MAP2_NORMAL,      GL_TEXTURE_COORD_ARRAY, GL_INDEX_ARRAY};
  for (const CapabilityRow& row : capabilityRows)
    if (row.capability && row.flag < ENABLE_PN_TRIANGLES && row.flag != ENABLE_VERTEX_BLEND &&
        row.flag != ENABLE_WEIGHT_SUM_UNITY)
      capabilities.push_back(row.capability);
  for (GLenum capability : capabilities) {
    const GLboolean initial = glIsEnabled(capability);
    glEnable(capability);
    EXPECT_TRUE(glIsEnabled(capability)) << std::hex << capability;
    glDisable(capability);
    EXPECT_FALSE(glIsEnabled(capability)) << std::hex << capability;
    if (initial) glEnable(capability);
  }
  EXPECT_EQ(test->misc.error, GLenum(GL_NO_ERROR));
}

}  // namespace
