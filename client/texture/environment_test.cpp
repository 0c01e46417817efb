#include <gtest/gtest.h>

#include "client/context/texture/environment_key.h"
#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"

namespace {

struct Environment : testing::Test {
  WholeContext ctx;
  std::uint32_t key(KeyField field, int unit = 0) {
    std::uint64_t bits;
    std::memcpy(&bits, ctx->attribs.texture.unit[unit].key, sizeof bits);
    return static_cast<std::uint32_t>(bits >> field.shift & ((1u << field.width) - 1));
  }
};

struct EnvCase {
  int unit;
  GLenum target, pname;
  float value;
  GLenum error;
  KeyField field;
  std::uint32_t code;
};

TEST_F(Environment, isKeptTwiceInFullAndAsAKey) {
  constexpr GLenum ENV = GL_TEXTURE_ENV, NONE = GL_NO_ERROR, ENUM = GL_INVALID_ENUM, VALUE = GL_INVALID_VALUE;
  const EnvCase cases[] = {
      {0, ENV, GL_TEXTURE_ENV_MODE, GL_COMBINE, NONE, KEY_MODE, 5},
      {0, ENV, GL_TEXTURE_ENV_MODE, GL_LINEAR, ENUM, KEY_MODE, 5},
      {0, ENV, GL_TEXTURE_ENV_COLOR, 1, ENUM, KEY_MODE, 5},
      {0, ENV, GL_COMBINE_RGB, 0x8745, NONE, KEY_COMBINE_RGB, 12},
      {9, ENV, GL_COMBINE_RGB, GL_BUMP_ENVMAP_ZOX, VALUE, KEY_COMBINE_RGB, 1},
      {0, ENV, GL_COMBINE_ALPHA, GL_DOT3_RGB, ENUM, KEY_COMBINE_ALPHA, 1},
      {0, ENV, GL_RGB_SCALE, 3, VALUE, KEY_RGB_SCALE, 1},
      {0, ENV, GL_RGB_SCALE, 4, NONE, KEY_RGB_SCALE, 3},
      {0, ENV, GL_SOURCE1_RGB, GL_TEXTURE3, NONE, KEY_SOURCE_RGB[1], 7},
      {0, ENV, GL_SOURCE0_RGB, GL_FOG, ENUM, KEY_SOURCE_RGB[0], 0},
      {0, ENV, GL_SOURCE0_ALPHA, GL_FOG, NONE, KEY_SOURCE_ALPHA[0], 14},
      {0, ENV, GL_OPERAND2_RGB, GL_ONE_MINUS_SRC_ALPHA, NONE, KEY_OPERAND_RGB[2], 3},
      {0, ENV, GL_OPERAND2_ALPHA, GL_SRC_COLOR, ENUM, KEY_OPERAND_ALPHA[2], 0},
      {2, ENV, GL_BUMP_TARGET_ZOX, GL_TEXTURE2, VALUE, KEY_BUMP_TARGET, 1},
      {0, ENV, GL_COORD_REPLACE, 1, ENUM, KEY_MODE, 5},
      {0, GL_POINT_SPRITE, GL_COORD_REPLACE, 1, NONE, KEY_MODE, 5},
      {0, ENV, GL_TEXTURE_LOD_BIAS, 1, ENUM, KEY_MODE, 5},
      {0, GL_TEXTURE_FILTER_CONTROL, GL_TEXTURE_LOD_BIAS, 0.5f, NONE, KEY_MODE, 5},
  };
  for (const EnvCase& row : cases) {
    glActiveTextureARB(GL_TEXTURE0 + row.unit);
    glTexEnvf(row.target, row.pname, row.value);
    EXPECT_EQ(ctx.error(), row.error) << std::hex << row.pname;
    EXPECT_EQ(key(row.field, row.unit), row.code) << std::hex << row.pname;
    if (row.error) continue;
    float stored = -1;
    glGetTexEnvfv(row.target, row.pname, &stored);
    EXPECT_EQ(stored, row.value) << std::hex << row.pname;
  }
}

TEST_F(Environment, knowsWhetherTheSecondaryColourIsRead) {
  const EnableFlags& flags = ctx->attribs.enables.flags;
  glActiveTextureARB(GL_TEXTURE3);
  glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE1_RGB, GL_SECONDARY_COLOR_ZOX);
  EXPECT_TRUE(flags[ENABLE_COMBINER_READS_SECONDARY]);
  EXPECT_TRUE(ctx->misc.fixedFragmentKey & KEY_SECONDARY_SOURCE);
  glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE1_RGB, GL_PREVIOUS);
  EXPECT_FALSE(flags[ENABLE_COMBINER_READS_SECONDARY]);
}

TEST_F(Environment, hasABumpMatrix) {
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
