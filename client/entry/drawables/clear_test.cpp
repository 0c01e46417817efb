#include <GL/gl.h>
#include <gtest/gtest.h>

#include <string>

#include "client/context/entry/drawable.h"
#include "client/testing/test_context.h"

namespace {

std::string cleared;

// A double-buffered window with depth and stencil, whose buffers record each clear.
struct Clear : testing::Test {
  TestContext test;
  GLModes modes{};
  DrawBuf buffers[8]{};
  GLDrawable drawable{};

  Clear() {
    cleared.clear();
    drawable.modes = &modes;
    drawable.width = 640, drawable.height = 480;
    drawable.bufferMask = BUFFER_FRONT | BUFFER_BACK | BUFFER_DEPTH | BUFFER_STENCIL;
    drawable.front = &buffers[0], drawable.back = &buffers[1], drawable.depth = &buffers[2],
    drawable.stencil = &buffers[3];
    drawable.lock = [](GLDrawable* d, ContextRecord*) { return d; };
    drawable.unlock = [](GLDrawable*) {};
    test->imports.currentDrawable = [](ContextRecord* ctx) { return ctx->entry.draw; };
    test->entry.draw = &drawable;
    BufferRecords& records = test->entry.buffers;
    for (ColorBufferRecord* record : {&records.front, &records.back}) __glInitBuffer(record, test.get());
    __glInitBuffer(&records.depth, test.get()), __glInitBuffer(&records.stencil, test.get());
    records.depth.bits = 24, records.stencil.bits = 8;
    records.front.clear = [](ContextRecord*, ColorBufferRecord*) { cleared += "front "; };
    records.back.clear = [](ContextRecord*, ColorBufferRecord*) { cleared += "back "; };
    test->chip.clearDepthStencil = [](ContextRecord*, GLbitfield mask) {
      cleared += "chip" + std::to_string(mask) + " ";
    };
    test->attribs.colorBuffer.requestedDrawBuffers[0] = GL_BACK;
    test->misc.renderMode = GL_RENDER;
    test->dirty.validateNeeded = 0;
    __glMakeCurrentBuffers(test.get());
  }
  ~Clear() override { __glLoseCurrentBuffers(test.get()); }
  std::string clear(GLbitfield mask) {
    cleared.clear();
    test->dirty.validateNeeded = 0;
    glClear(mask);
    return cleared;
  }
};

TEST_F(Clear, ClearsTheDrawBuffers) {
  EXPECT_EQ(test->entry.buffers.back.surface, &buffers[1]);
  EXPECT_EQ(clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT), "back chip16640 ");
  EXPECT_EQ(clear(0), "");
  test->attribs.colorBuffer.drawBuffers[0] = GL_FRONT;
  EXPECT_EQ(clear(GL_COLOR_BUFFER_BIT), "front ");
  glDepthMask(GL_FALSE);
  EXPECT_EQ(clear(GL_DEPTH_BUFFER_BIT), "");
  test->misc.renderMode = GL_SELECT;
  EXPECT_EQ(clear(GL_COLOR_BUFFER_BIT), "");
}

TEST_F(Clear, RejectsOtherBits) {
  EXPECT_EQ(clear(GL_LIGHTING_BIT), "");
  EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
  test->dirty.inBeginEnd = 1;
  EXPECT_EQ(clear(GL_COLOR_BUFFER_BIT), "");
  test->dirty.inBeginEnd = 0;
  EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
}

}  // namespace
