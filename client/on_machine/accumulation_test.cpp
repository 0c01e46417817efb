// Pictures that are the sum of others.
#include "client/on_machine/program.h"

namespace {

TEST(Accumulation, addsPicturesUp) {
  const Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_ACCUM_RED_SIZE, 8, GLX_ACCUM_GREEN_SIZE, 8});
  if (!program.visual) GTEST_SKIP() << "the screen offers no accumulation buffer";
  const Window window = program.createWindow(20, 20);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  glDisable(GL_DITHER);
  const auto fill = [](float red, float green) {
    glClearColor(red, green, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
  };
  const auto expect = [](int red, int green) {
    GLubyte pixel[4] = {};
    glReadPixels(10, 10, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    EXPECT_NEAR(pixel[0], red, 1);
    EXPECT_NEAR(pixel[1], green, 1);
  };
  fill(1, 0);
  glAccum(GL_LOAD, 0.5f);
  fill(0, 1);
  glAccum(GL_ACCUM, 0.25f);
  glEnable(GL_BLEND);  // has no say here
  glBlendFunc(GL_ZERO, GL_ONE);
  glAccum(GL_RETURN, 1);
  expect(128, 64);
  glAccum(GL_MULT, 0.5f);
  glAccum(GL_ADD, 0.25f);
  glAccum(GL_RETURN, 1);
  expect(128, 96);
  glClearAccum(0, 1, 0, 0);
  glClear(GL_ACCUM_BUFFER_BIT);
  glAccum(GL_RETURN, 0.5f);
  expect(0, 128);
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  glAccum(GL_DEPTH, 1);
  EXPECT_EQ(glGetError(), GLenum{GL_INVALID_ENUM});
}

}  // namespace
