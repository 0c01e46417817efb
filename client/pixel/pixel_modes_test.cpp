// Calls that set pixel state: conversion of their arguments, and errors.
#include <gtest/gtest.h>

#include <functional>

#include "client/dispatch/gl_routines.h"
#include "client/testing/test_context.h"

namespace {

TEST(PixelModes, RoundFloatArguments) {
  const WholeContext test;
  glPixelStoref(GL_UNPACK_ROW_LENGTH, 2.5f);
  glPixelStoref(GL_UNPACK_IMAGE_HEIGHT, 2.7f);
  glPixelStoref(GL_PACK_SWAP_BYTES, 0.1f);
  EXPECT_EQ(test->pixel.unpack.rowLength, 3);
  EXPECT_EQ(test->pixel.unpack.imageHeight, 2);
  EXPECT_TRUE(test->pixel.pack.swapBytes);

  glPixelTransferf(GL_INDEX_SHIFT, -1.5f);
  glPixelTransferf(GL_DEPTH_BIAS, 7);
  glPixelTransferf(GL_POST_CONVOLUTION_ALPHA_SCALE, 3);
  const PixelModeAttribs& modes = test->attribs.pixel;
  EXPECT_EQ(modes.indexShift, -2);
  EXPECT_EQ(modes.bias[4], 7);
  EXPECT_EQ(modes.postConvolutionScale[3], 3);
  EXPECT_FALSE(modes.transferAtDefaults);

  glPixelZoom(2, -1);
  EXPECT_EQ(modes.zoomX, 2);
  EXPECT_EQ(modes.zoomY, -1);
  glPixelZoom(0.5f, -0.5f);
  EXPECT_EQ(modes.zoomX, 0.5f);
  EXPECT_EQ(modes.zoomY, -0.5f);

  const float values[] = {1.5f, -0.5f, 0.25f};
  const GLushort indexes[] = {65535, 7};
  glPixelMapfv(GL_PIXEL_MAP_R_TO_R, 3, values);
  glPixelMapusv(GL_PIXEL_MAP_I_TO_I, 2, indexes);
  const PixelMap& red = test->pixel.maps[GL_PIXEL_MAP_R_TO_R - GL_PIXEL_MAP_I_TO_I];
  ASSERT_EQ(red.size, 3);
  EXPECT_EQ(red.values[0], 1);
  EXPECT_EQ(red.values[1], 0);
  EXPECT_EQ(test->pixel.maps[0].indexes[0], 65535);
  const GLuint half[] = {0, 0x80000000, 0xFFFFFFFF};
  GLushort shorts[3];
  GLuint words[3];
  glPixelMapuiv(GL_PIXEL_MAP_R_TO_R, 3, half);
  glGetPixelMapusv(GL_PIXEL_MAP_R_TO_R, shorts);
  glGetPixelMapuiv(GL_PIXEL_MAP_R_TO_R, words);
  EXPECT_EQ(shorts[1], 0x8000);
  EXPECT_EQ(shorts[2], 0xFFFF);
  EXPECT_NEAR(words[1], half[1], 4096.0);
  EXPECT_EQ(words[2], half[2]);
  glPixelMapfv(GL_PIXEL_MAP_R_TO_R, 0, values);
  EXPECT_EQ(red.size, 1);
  EXPECT_EQ(red.values[0], 0);

  test->dirty.validateNeeded = 0;
  glPixelStorei(GL_PACK_ALIGNMENT, 4);  // even without a change
  EXPECT_TRUE(test->dirty.validateNeeded);
  EXPECT_EQ(test.error(), GLenum{GL_NO_ERROR});
}

TEST(PixelModes, RaiseGLErrors) {
  const WholeContext test;
  test->misc.visual.doubleBuffered = false;
  struct Refused {
    const char* what;
    GLenum error;
    std::function<void()> call;
  };
  const float value = 1;
  const Refused cases[] = {
      {"a negative length", GL_INVALID_VALUE, [] { glPixelStoref(GL_UNPACK_ROW_LENGTH, -2.5f); }},
      {"an odd alignment", GL_INVALID_VALUE, [] { glPixelStorei(GL_PACK_ALIGNMENT, 3); }},
      {"no mode", GL_INVALID_ENUM, [] { glPixelStorei(GL_RED_SCALE, 1); }},
      {"zoom as a transfer", GL_INVALID_ENUM, [] { glPixelTransferf(GL_ZOOM_X, 1); }},
      {"a map of indexes that is no power of 2", GL_INVALID_VALUE,
       [&] { glPixelMapfv(GL_PIXEL_MAP_I_TO_R, 3, &value); }},
      {"no map", GL_INVALID_ENUM, [&] { glPixelMapfv(GL_PIXEL_MAP_A_TO_A + 1, 1, &value); }},
      {"the back buffer of a single one", GL_INVALID_OPERATION, [] { glReadBuffer(GL_BACK); }},
      {"two buffers", GL_INVALID_ENUM, [] { glReadBuffer(GL_FRONT_AND_BACK); }},
      {"an auxiliary buffer", GL_INVALID_OPERATION, [] { glReadBuffer(GL_AUX0); }},
  };
  for (const Refused& refused : cases) {
    refused.call();
    EXPECT_EQ(test.error(), refused.error) << refused.what;
  }
  EXPECT_EQ(test->pixel.pack.alignment, 4);
  glReadBuffer(GL_LEFT);
  EXPECT_EQ(test->attribs.pixel.readBuffer, GLenum{GL_FRONT});
  GLint asked = 0;
  glGetIntegerv(GL_READ_BUFFER, &asked);
  EXPECT_EQ(asked, GL_LEFT);
}

}  // namespace
