// Pointer calls, and draws that are replayed as immediate-mode calls.
#include <gtest/gtest.h>

#include "client/context/current_context.h"
#include "client/dispatch/entry_points.h"
#include "client/entry/drawables/window_size.h"
#include "client/testing/test_context.h"

namespace {

std::string calls;

// Records the calls that a draw makes, as text.
class ArrayDraws : public testing::Test {
 protected:
  ArrayDraws() {
    calls.clear();
    DispatchTable& gl = context->dispatch.immediateDispatch;
    gl.Begin = [](GLenum mode) { calls += 'b' + std::to_string(mode); };
    gl.End = [] { calls += 'e'; };
    gl.Vertex2fv = [](const GLfloat* v) { calls += 'v' + std::to_string(static_cast<int>(v[0])); };
    gl.Color4ubv = [](const GLubyte* c) { calls += 'c' + std::to_string(c[0]); };
    glVertexPointer(2, GL_FLOAT, 0, positions);
    glEnableClientState(GL_VERTEX_ARRAY);
    context->dirty.validateNeeded = 0;
  }
  WholeContext context;
  const GLfloat positions[12] = {10, 0, 11, 0, 12, 0, 13, 0, 14, 0, 15, 0};
};

TEST_F(ArrayDraws, PassElementsInOrder) {
  const GLubyte colors[] = {1, 0, 0, 0, 9, 9, 9, 9, 2, 0, 0, 0, 9, 9, 9, 9, 3, 0, 0, 0};
  glColorPointer(4, GL_UNSIGNED_BYTE, 8, colors);
  glEnableClientState(GL_COLOR_ARRAY);
  context->dirty.validateNeeded = 0;
  glDrawArrays(GL_TRIANGLES, 1, 2);
  EXPECT_EQ(calls, "b4c2v11c3v12e");
  glDisableClientState(GL_COLOR_ARRAY);
  const GLushort shorts[] = {5, 0, 2};
  calls.clear();
  context->dirty.validateNeeded = 0;
  glDrawElements(GL_LINE_STRIP, 3, GL_UNSIGNED_SHORT, shorts);
  EXPECT_EQ(calls, "b3v15v10v12e");
}

// Draws restore the current attributes, but the raster position moves with the window's height.
TEST_F(ArrayDraws, KeepTheRasterPositionIfTheWindowIsResizedMeanwhile) {
  context->entry.yInverted = 1;
  takeDrawableSize(context.get(), 64, 96);
  glWindowPos2iARB(4, 7);
  context->dispatch.immediateDispatch.End = [] { takeDrawableSize(currentContext(), 64, 64); };
  glDrawArrays(GL_POINTS, 0, 1);
  GLfloat position[4];
  glGetFloatv(GL_CURRENT_RASTER_POSITION, position);
  EXPECT_EQ(position[1], 7);
}

TEST_F(ArrayDraws, ReadBuffersByOffset) {
  GLuint names[2];
  glGenBuffersARB(2, names);
  glBindBufferARB(GL_ARRAY_BUFFER_ARB, names[0]);
  glBufferDataARB(GL_ARRAY_BUFFER_ARB, sizeof positions, positions, GL_STATIC_DRAW_ARB);
  glVertexPointer(2, GL_FLOAT, 0, reinterpret_cast<const void*>(8));
  const GLubyte bytes[] = {0, 0, 3, 1};
  glBindBufferARB(GL_ELEMENT_ARRAY_BUFFER_ARB, names[1]);
  glBufferDataARB(GL_ELEMENT_ARRAY_BUFFER_ARB, sizeof bytes, bytes, GL_STATIC_DRAW_ARB);
  context->dirty.validateNeeded = 0;
  glDrawElements(GL_LINES, 2, GL_UNSIGNED_BYTE, reinterpret_cast<const void*>(2));
  EXPECT_EQ(calls, "b1v14v12e");
  // Indices beyond the buffer's end are not read.
  glDrawElements(GL_LINES, 4, GL_UNSIGNED_BYTE, reinterpret_cast<const void*>(2));
  EXPECT_EQ(context.error(), static_cast<GLenum>(GL_INVALID_OPERATION));
  glDeleteBuffersARB(2, names);
}

TEST_F(ArrayDraws, RaiseGLErrors) {
  const struct {
    const char* name;
    void (*call)();
    GLenum error;
  } cases[] = {
      {"size", [] { glVertexPointer(1, GL_FLOAT, 0, nullptr); }, GL_INVALID_VALUE},
      {"type", [] { glVertexPointer(3, 0x1500, 0, nullptr); }, GL_INVALID_ENUM},
      {"stride", [] { glVertexPointer(3, GL_FLOAT, -4, nullptr); }, GL_INVALID_VALUE},
      {"bytes as positions", [] { glVertexPointer(3, GL_BYTE, 0, nullptr); }, GL_INVALID_ENUM},
      {"three-component coordinates are fine", [] { glTexCoordPointer(3, GL_SHORT, 0, nullptr); }, GL_NO_ERROR},
      {"weights", [] { glWeightPointerARB(5, GL_FLOAT, 0, nullptr); }, GL_INVALID_ENUM},
      {"interleaved", [] { glInterleavedArrays(0x2A2E, 0, nullptr); }, GL_INVALID_ENUM},
      {"mode", [] { glDrawArrays(10, 0, 3); }, GL_INVALID_ENUM},
      {"first", [] { glDrawArrays(GL_POINTS, -1, 3); }, GL_INVALID_VALUE},
      {"nothing", [] { glDrawArrays(GL_POINTS, 0, 0); }, GL_NO_ERROR},
      {"index type", [] { glDrawElements(GL_POINTS, 1, GL_SHORT, nullptr); }, GL_INVALID_ENUM},
      {"range", [] { glDrawRangeElements(GL_POINTS, 5, 4, 1, GL_UNSIGNED_INT, nullptr); }, GL_INVALID_VALUE},
  };
  for (const auto& row : cases) {
    context->dirty.validateNeeded = 0;
    row.call();
    EXPECT_EQ(context.error(), row.error) << row.name;
  }
  EXPECT_EQ(calls, "");
}

TEST_F(ArrayDraws, InterleavedArraysSetEachArray) {
  const std::uint8_t data[24] = {};
  glInterleavedArrays(GL_T2F_C4UB_V3F, 0, data);
  const VertexArrayState& arrays = context->vertex.arrays;
  EXPECT_EQ(arrays.enableMask, 1u << ARRAY_VERTEX | 1u << ARRAY_COLOR | 1u << ARRAY_TEX_COORD);
  EXPECT_EQ(arrays.arrays[ARRAY_COLOR].address, data + 8);
  EXPECT_EQ(arrays.arrays[ARRAY_VERTEX].address, data + 12);
  EXPECT_EQ(arrays.arrays[ARRAY_VERTEX].stride, 24);
  EXPECT_EQ(arrays.arrays[ARRAY_COLOR].type, static_cast<GLenum>(GL_UNSIGNED_BYTE));
}

}  // namespace
