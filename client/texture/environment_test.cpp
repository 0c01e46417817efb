#include <gtest/gtest.h>

#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"

namespace {

struct Environment : testing::Test {
  WholeContext ctx;
};

struct EnvCase {
  int unit;
  GLenum target, pname;
  float value;
  GLenum error;
};

TEST_F(Environment, AcceptsOnlyValidParameters) {
  constexpr GLenum ENV = GL_TEXTURE_ENV, NONE = GL_NO_ERROR, ENUM = GL_INVALID_ENUM, VALUE = GL_INVALID_VALUE;
  const EnvCase cases[] = {
      {0, ENV, GL_TEXTURE_ENV_MODE, GL_COMBINE, NONE},
      {0, ENV, GL_TEXTURE_ENV_MODE, GL_LINEAR, ENUM},
      {0, ENV, GL_TEXTURE_ENV_COLOR, 1, ENUM},
      {0, ENV, GL_COMBINE_RGB, 0x8745, NONE},
      {9, ENV, GL_COMBINE_RGB, GL_BUMP_ENVMAP_ZOX, VALUE},
      {0, ENV, GL_COMBINE_ALPHA, GL_DOT3_RGB, ENUM},
      {0, ENV, GL_RGB_SCALE, 3, VALUE},
      {0, ENV, GL_RGB_SCALE, 4, NONE},
      {0, ENV, GL_SOURCE1_RGB, GL_TEXTURE3, NONE},
      {0, ENV, GL_SOURCE0_RGB, GL_FOG, ENUM},
      {0, ENV, GL_SOURCE0_ALPHA, GL_FOG, NONE},
      {0, ENV, GL_OPERAND2_RGB, GL_ONE_MINUS_SRC_ALPHA, NONE},
      {0, ENV, GL_OPERAND2_ALPHA, GL_SRC_COLOR, ENUM},
      {2, ENV, GL_BUMP_TARGET_ZOX, GL_TEXTURE2, VALUE},
      {0, ENV, GL_COORD_REPLACE, 1, ENUM},
      {0, GL_POINT_SPRITE, GL_COORD_REPLACE, 1, NONE},
      {0, ENV, GL_TEXTURE_LOD_BIAS, 1, ENUM},
      {0, GL_TEXTURE_FILTER_CONTROL, GL_TEXTURE_LOD_BIAS, 0.5f, NONE},
  };
  for (const EnvCase& row : cases) {
    glActiveTextureARB(GL_TEXTURE0 + row.unit);
    glTexEnvf(row.target, row.pname, row.value);
    EXPECT_EQ(ctx.error(), row.error) << std::hex << row.pname;
    if (row.error) continue;
    float stored = -1;
    glGetTexEnvfv(row.target, row.pname, &stored);
    EXPECT_EQ(stored, row.value) << std::hex << row.pname;
  }
}

TEST_F(Environment, TracksUseOfTheSecondaryColour) {
  const EnableFlags& flags = ctx->attribs.enables.flags;
  glActiveTextureARB(GL_TEXTURE3);
  glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE1_RGB, GL_SECONDARY_COLOR_ZOX);
  EXPECT_TRUE(flags[ENABLE_COMBINER_READS_SECONDARY]);
  glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE1_RGB, GL_PREVIOUS);
  EXPECT_FALSE(flags[ENABLE_COMBINER_READS_SECONDARY]);
}

TEST_F(Environment, StoresTheBumpMatrix) {
  const float matrix[] = {0, 1, -1, 0};
  __glim_TexBumpParameterfvZOX(GL_BUMP_ROT_MATRIX_ZOX, matrix);
  float read[8] = {};
  __glim_GetTexBumpParameterfvZOX(GL_BUMP_ROT_MATRIX_ZOX, read);
  EXPECT_EQ(read[2], -1);
  __glim_GetTexBumpParameterfvZOX(GL_BUMP_TEX_UNITS_ZOX, read);
  EXPECT_EQ(read[7], GL_TEXTURE7);
  __glim_TexBumpParameterfvZOX(GL_BUMP_TEX_UNITS_ZOX, matrix);
  EXPECT_EQ(ctx.error(), GLenum{GL_INVALID_ENUM});
}

}  // namespace
