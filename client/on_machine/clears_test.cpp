// glClear, tested by draws against the cleared values and by glReadPixels.
#include <array>
#include <cmath>
#include <optional>
#include <random>
#include <vector>

#include "client/on_machine/program.h"

namespace {

constexpr int width = 150, height = 90;

struct Kind {
  const char* privateBuffers;
  int depthBits, stencilBits;
};

class Clears : public testing::TestWithParam<Kind> {
 protected:
  Clears() {
    setenv("lnx_PrivateBuffers", GetParam().privateBuffers, 1);
    program.emplace(std::vector<int>{GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, GetParam().depthBits, GLX_STENCIL_SIZE,
                                     GetParam().stencilBits});
    glXMakeCurrent(program->display, program->createWindow(width, height, 37, 21), program->createContext());
    glMatrixMode(GL_PROJECTION);
    glOrtho(0, width, 0, height, 0, -1);  // z is the depth
    glClear(GL_COLOR_BUFFER_BIT);
  }
  ~Clears() override {
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    unsetenv("lnx_PrivateBuffers");
  }

  static void fill(double depth) {
    glBegin(GL_QUADS);
    for (const auto& [x, y] : {std::pair{0, 0}, {width, 0}, {width, height}, {0, height}}) glVertex3d(x, y, depth);
    glEnd();
  }
  static void clearPart(int x, int y, int w, int h, GLbitfield buffers) {
    glEnable(GL_SCISSOR_TEST);
    glScissor(x, y, w, h);
    glClear(buffers);
    glDisable(GL_SCISSOR_TEST);
  }
  static bool isRed(int x, int y) {
    GLubyte pixel[4];
    glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    return pixel[0] > 200;
  }
  template <class T>
  static std::vector<T> read(GLenum format, GLenum type) {
    std::vector<T> all(width * height);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glReadPixels(0, 0, width, height, format, type, all.data());
    return all;
  }

  std::optional<Program> program;
};

INSTANTIATE_TEST_SUITE_P(, Clears,
                         testing::Values(Kind{"0", 16, 0}, Kind{"1", 16, 0}, Kind{"0", 24, 8}, Kind{"1", 24, 8}));

bool inside(int x, int y) { return x >= 33 && x < 33 + 50 && y >= 17 && y < 17 + 30; }

TEST_P(Clears, SetDepthsForLaterTests) {
  glClearDepth(0.5);
  glClear(GL_DEPTH_BUFFER_BIT);
  glClearDepth(0.8);
  clearPart(33, 17, 50, 30, GL_DEPTH_BUFFER_BIT);
  glDepthMask(GL_FALSE);
  glClearDepth(0);
  glClear(GL_DEPTH_BUFFER_BIT);  // no effect: depth writes are off

  glEnable(GL_DEPTH_TEST);
  glColor3f(1, 0, 0);
  fill(0.7);
  for (const auto& [x, y] : {std::pair{0, 0}, {32, 20}, {33, 17}, {82, 46}, {83, 46}, {60, 47}, {149, 89}})
    EXPECT_EQ(isRed(x, y), inside(x, y)) << x << ", " << y;
  const std::vector<GLfloat> depths = read<GLfloat>(GL_DEPTH_COMPONENT, GL_FLOAT);
  int wrong = 0;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      if (std::abs(depths[std::size_t(y * width + x)] - (inside(x, y) ? 0.8f : 0.5f)) > 1e-4f && ++wrong < 5)
        ADD_FAILURE() << x << ", " << y << ": " << depths[std::size_t(y * width + x)];
  fill(0.3);
  EXPECT_TRUE(isRed(0, 0));
}

TEST_P(Clears, RespectTheStencilMask) {
  if (!GetParam().stencilBits) GTEST_SKIP() << "no stencil buffer";
  glClearStencil(0x35);
  glClearDepth(0.5);
  glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  glStencilMask(0x0F);
  glClearStencil(0xFA);
  clearPart(33, 17, 50, 30, GL_STENCIL_BUFFER_BIT);
  const std::vector<GLubyte> stencils = read<GLubyte>(GL_STENCIL_INDEX, GL_UNSIGNED_BYTE);
  int wrong = 0;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      if (stencils[std::size_t(y * width + x)] != (inside(x, y) ? 0x3A : 0x35) && ++wrong < 5)
        ADD_FAILURE() << x << ", " << y << ": " << int(stencils[std::size_t(y * width + x)]);
  EXPECT_NEAR(read<GLfloat>(GL_DEPTH_COMPONENT, GL_FLOAT)[40 * width + 40], 0.5f, 1e-4f);

  glEnable(GL_STENCIL_TEST);
  glStencilFunc(GL_EQUAL, 0x3A, 0xFF);
  glColor3f(1, 0, 0);
  fill(0.2);
  EXPECT_TRUE(isRed(33, 17));
  EXPECT_FALSE(isRed(32, 17));
}

TEST_P(Clears, FillAllDrawBuffers) {
  glDrawBuffer(GL_FRONT_AND_BACK);
  glClearColor(1, 0, 0, 0);
  glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
  glDrawBuffer(GL_BACK);
  glColorMask(GL_FALSE, GL_TRUE, GL_TRUE, GL_TRUE);
  glClearColor(0, 1, 1, 1);
  clearPart(33, 17, 50, 30, GL_COLOR_BUFFER_BIT);
  for (const GLenum buffer : {GL_FRONT, GL_BACK}) {
    glReadBuffer(buffer);
    for (const auto& [x, y] : {std::pair{0, 0}, {32, 20}, {33, 17}, {82, 46}, {83, 46}, {60, 47}, {149, 89}}) {
      GLubyte pixel[4];
      glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
      const GLubyte others = buffer == GL_BACK && inside(x, y) ? 255 : 0;
      EXPECT_EQ(std::to_array({pixel[0], pixel[1], pixel[2]}), (std::array<GLubyte, 3>{255, others, others}))
          << x << ", " << y << " of " << (buffer == GL_BACK ? "back" : "front");
    }
  }
}

// With an empty scissor box neither clears nor draws write pixels.
TEST_P(Clears, FillNothingInAnEmptyScissorBox) {
  glClearColor(1, 0, 0, 1);
  glColor3f(1, 0, 0);
  glEnable(GL_SCISSOR_TEST);
  constexpr int boxes[][4] = {{50, height, 20, 20}, {width, 10, 20, 20}, {-30, 10, 20, 20}, {10, -30, 20, 20},
                              {10, 10, 0, 5},       {10, 10, 5, 0},      {0, 200, 10, 10}};
  for (const auto& [x, y, w, h] : boxes) {
    glScissor(x, y, w, h);
    fill(0.5);
    glClear(GL_COLOR_BUFFER_BIT);
    for (const std::uint32_t pixel : read<std::uint32_t>(GL_RGBA, GL_UNSIGNED_BYTE))
      ASSERT_EQ(pixel & 255, 0u) << x << " " << y << " " << w << " " << h;
  }
}

// The driver implements some clears as draws, which must not change the application's state.
TEST_P(Clears, PreserveTheState) {
  glEnable(GL_BLEND);
  glBlendFunc(GL_ONE, GL_ONE);
  glEnable(GL_DEPTH_TEST);
  glDepthFunc(GL_ALWAYS);
  glColorMask(GL_TRUE, GL_TRUE, GL_FALSE, GL_TRUE);
  glColor3f(0.2f, 0.1f, 1);
  for (int i = 0; i < 4; ++i) {
    fill(0.5);
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  }
  GLubyte pixel[4];
  glReadPixels(width / 2, height / 2, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
  EXPECT_NEAR(pixel[0], 204, 2);
  EXPECT_NEAR(pixel[1], 102, 4);
  EXPECT_EQ(pixel[2], 0);
}

// Some cards have fast clears, which only mark blocks as cleared. That must not be visible, in whatever order clears,
// draws, stencil values and reads come.
std::vector<GLuint> clearedAtRandom(const char* marks) {
  setenv("lnx_PrivateBuffers", "1", 1);
  setenv("lnx_HierarchicalZ", marks, 1);
  const Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8});
  glXMakeCurrent(program.display, program.createWindow(width, height), program.createContext());
  unsetenv("lnx_PrivateBuffers");
  unsetenv("lnx_HierarchicalZ");
  glMatrixMode(GL_PROJECTION);
  glOrtho(0, width, 0, height, 0, -1);
  glEnable(GL_DEPTH_TEST);
  glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  glStencilOp(GL_KEEP, GL_KEEP, GL_INCR);
  std::mt19937 random(7);
  const auto upTo = [&](int maximum) { return static_cast<int>(random() % static_cast<unsigned>(maximum + 1)); };
  std::vector<GLuint> seen, pixels(width * height);
  for (int step = 0; step < 400; ++step) {
    const GLbitfield buffers = GL_DEPTH_BUFFER_BIT | (upTo(1) ? GL_STENCIL_BUFFER_BIT : 0u);
    switch (upTo(9)) {
      case 0:
        glClearDepth(upTo(4) / 4.0);
        glClearStencil(upTo(3));
        break;
      case 1:
        glClear(buffers);
        break;
      case 2:
        glEnable(GL_SCISSOR_TEST);
        glScissor(upTo(width), upTo(height), upTo(width), upTo(height));
        glClear(buffers);
        glDisable(GL_SCISSOR_TEST);
        break;
      case 3:
        if (step > 200) upTo(1) ? glEnable(GL_STENCIL_TEST) : glDisable(GL_STENCIL_TEST);
        break;
      case 4:
        if (upTo(4)) break;
        glReadPixels(0, 0, width, height, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, pixels.data());
        seen.insert(seen.end(), pixels.begin(), pixels.end());
        break;
      default:
        glBegin(GL_TRIANGLES);
        for (int corner = 0; corner < 3; ++corner)
          glVertex3f(GLfloat(upTo(width)), GLfloat(upTo(height)), upTo(8) / 8.0f);
        glEnd();
    }
  }
  std::vector<GLubyte> stencils(width * height);
  glPixelStorei(GL_PACK_ALIGNMENT, 1);
  glReadPixels(0, 0, width, height, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, stencils.data());
  seen.insert(seen.end(), stencils.begin(), stencils.end());
  glXMakeCurrent(program.display, None, nullptr);
  return seen;
}

TEST(MarkedClears, MatchFullClears) { EXPECT_TRUE(clearedAtRandom("1") == clearedAtRandom("0")); }

}  // namespace
