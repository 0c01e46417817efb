#include <gtest/gtest.h>

#include "client/testing/test_context.h"

namespace {

TEST(Unsupported, FunctionsRaiseAnErrorAndDoNothing) {
  TestContext test;
  glWindowPos2fMESA(1, 2);
  EXPECT_EQ(test->misc.error, GLenum(GL_INVALID_OPERATION));
  test->misc.error = 0;
  EXPECT_EQ(glGetInstrumentsSGIX(), 0);
  EXPECT_EQ(test->misc.error, GLenum(GL_INVALID_OPERATION));
}

TEST(Unsupported, AliasesCallTheCoreFunctions) {
  TestContext test;
  static GLenum asked;
  test->dispatch.immediateDispatch.GetColorTableParameteriv = [](GLenum target, GLenum, GLint* value) {
    asked = target;
    *value = 7;
  };
  GLint value = 0;
  glGetColorTableParameterivSGI(GL_COLOR_TABLE, GL_COLOR_TABLE_WIDTH, &value);
  EXPECT_EQ(asked, GLenum(GL_COLOR_TABLE));
  EXPECT_EQ(value, 7);
  test->dispatch.immediateDispatch.IsTexture = [](GLuint name) -> GLboolean { return name == 3; };
  EXPECT_TRUE(glIsTextureEXT(3));
  EXPECT_EQ(test->misc.error, GLenum(GL_NO_ERROR));
}

}  // namespace
