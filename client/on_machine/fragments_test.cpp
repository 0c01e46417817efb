// What fixed function makes of a fragment, from GL calls to the screen.
#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

#include "client/on_machine/program.h"
// Behind the test library, as all of X.
#include <GL/glext.h>
#include <X11/Xutil.h>

namespace {

constexpr int size = 64;

class Fragments : public testing::Test {
 protected:
  Fragments() {
    window = program.createWindow(size, size);
    glXMakeCurrent(program.display, window, program.createContext());
    glMatrixMode(GL_PROJECTION);
    glOrtho(0, size, 0, size, -1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
  }
  ~Fragments() override {
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    if (image) XDestroyImage(image);
  }

  void quad() const {
    glBegin(GL_QUADS);
    for (const auto& [x, y] : {std::pair{0, 0}, {size, 0}, {size, size}, {0, size}}) glVertex2i(x, y);
    glEnd();
  }
  void show() {
    glXSwapBuffers(program.display, window);
    glFinish();
    if (image) XDestroyImage(image);
    image = XGetImage(program.display, window, 0, 0, size, size, AllPlanes, ZPixmap);
  }
  // By GL's coordinates.
  std::array<int, 3> pixel(int x, int y) const {
    const unsigned long value = XGetPixel(image, x, size - 1 - y);
    return {int(value >> 16 & 255), int(value >> 8 & 255), int(value & 255)};
  }
  void expect(int x, int y, std::array<float, 3> color, const char* what) const {
    const std::array<int, 3> found = pixel(x, y);
    for (std::size_t i = 0; i < 3; ++i)
      EXPECT_NEAR(found[i], std::clamp(color[i], 0.0f, 1.0f) * 255, 2) << what << ", channel " << i;
  }

  const Program program;
  Window window;
  XImage* image = nullptr;
};

TEST_F(Fragments, haveTheVerticesColour) {
  glBegin(GL_QUADS);
  glColor3f(0, 0, 1);
  glVertex2i(0, 0);
  glColor3f(1, 0, 1);
  glVertex2i(size, 0);
  glColor3f(1, 1, 1);
  glVertex2i(size, size);
  glColor3f(0, 1, 1);
  glVertex2i(0, size);
  glEnd();
  show();
  for (const int x : {0, 20, 63})
    for (const int y : {0, 31, 63}) expect(x, y, {(float(x) + 0.5f) / size, (float(y) + 0.5f) / size, 1}, "ramp");
}

TEST_F(Fragments, getTheSecondColourWhenAskedTo) {
  glColor3f(0.5f, 0.25f, 0.75f);
  const auto glSecondaryColor = reinterpret_cast<PFNGLSECONDARYCOLOR3FPROC>(
      glXGetProcAddressARB(reinterpret_cast<const GLubyte*>("glSecondaryColor3f")));
  glSecondaryColor(0.25f, 0, 0.5f);
  quad();
  show();
  expect(5, 5, {0.5f, 0.25f, 0.75f}, "one colour");
  glEnable(GL_COLOR_SUM);
  quad();
  show();
  expect(5, 5, {0.75f, 0.25f, 1}, "the sum");
}

TEST_F(Fragments, disappearInFog) {
  const auto glFogCoord =
      reinterpret_cast<PFNGLFOGCOORDFPROC>(glXGetProcAddressARB(reinterpret_cast<const GLubyte*>("glFogCoordf")));
  const float fog[] = {0, 1, 0.5f, 1};
  glColor3f(1, 0, 0);
  glEnable(GL_FOG);
  glFogi(GL_FOG_MODE, GL_LINEAR);
  glFogf(GL_FOG_START, 0);
  glFogf(GL_FOG_END, 4);
  glFogfv(GL_FOG_COLOR, fog);
  glFogi(GL_FOG_COORDINATE_SOURCE, GL_FOG_COORDINATE);
  for (const GLenum hint : {GL_FASTEST, GL_NICEST})
    for (const float distance : {1.0f, 3.0f}) {
      glHint(GL_FOG_HINT, hint);
      glFogCoord(distance);
      quad();
      show();
      const float left = 1 - distance / 4;
      expect(30, 30, {left, 1 - left, (1 - left) / 2}, hint == GL_NICEST ? "for each fragment" : "for each vertex");
    }
}

}  // namespace
