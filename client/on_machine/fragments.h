// Base of tests that draw into one small window, with pixels as units.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

#include "client/on_machine/program.h"
// X's headers come after the test library's, which their macros would break.
#include <GL/glext.h>
#include <X11/Xutil.h>

// Gives a test a window of 64 by 64 pixels with a new GL context, and compares what reaches the
// screen with expected colours. A test draws, calls show() to swap the buffers and fetch the
// window through X, then looks at single pixels with pixel() or expect(). Both read the image of
// the latest show(), so one must come first.
inline constexpr int size = 64;

class Fragments : public testing::Test {
 protected:
  Fragments() {
    window = program.createWindow(size, size, 5, 7);
    glXMakeCurrent(program.display, window, program.createContext());
    glMatrixMode(GL_PROJECTION);
    glOrtho(0, size, 0, size, -1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
  }
  ~Fragments() override {
    // The member program is destroyed only after this body, so its context can still be asked for
    // errors.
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
  // In GL's window coordinates.
  std::array<int, 3> pixel(int x, int y) const {
    // X counts rows from the top: y = 0 reads row 63.
    const unsigned long value = XGetPixel(image, x, size - 1 - y);
    return {int(value >> 16 & 255), int(value >> 8 & 255), int(value & 255)};
  }
  void expect(int x, int y, std::array<float, 3> color, const char* what) const {
    const std::array<int, 3> found = pixel(x, y);
    // 0.5 becomes 127.5, so 125 to 130 pass.
    for (std::size_t i = 0; i < 3; ++i)
      EXPECT_NEAR(found[i], std::clamp(color[i], 0.0f, 1.0f) * 255, 3) << what << ", channel " << i;
  }

  template <class Function>
  static Function find(const char* name) {
    return reinterpret_cast<Function>(glXGetProcAddressARB(reinterpret_cast<const GLubyte*>(name)));
  }

  const Program program;
  Window window;
  XImage* image = nullptr;
};
