// A window is moved and resized while its program draws. Late draws must not reach its old position, where they would
// stay on top of other windows. The chip also reports accesses outside of its memory.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

#include <atomic>
#include <cstdlib>
#include <random>
#include <thread>
#include <vector>

#include "client/on_machine/program.h"
// X's headers come after the test library's, which their macros would break.
#include <X11/Xutil.h>
#include <unistd.h>

namespace {

constexpr int maximum = 200, areaWidth = 600, areaHeight = 450;
constexpr unsigned long grey = 0x404040;

struct WindowMover {
  WindowMover(Display* display, Window window) : display_(display), window_(window), thread_([this] { move(); }) {}
  ~WindowMover() { over_ = true, thread_.join(); }

 private:
  void move() const {
    std::mt19937 chance(3);
    const auto below = [&](int limit) { return int(chance() % unsigned(limit)); };
    while (!over_) {
      XMoveWindow(display_, window_, below(areaWidth - maximum), below(areaHeight - maximum));
      if (!below(3))
        XResizeWindow(display_, window_, unsigned(20 + below(maximum - 20)), unsigned(20 + below(maximum - 20)));
      XSync(display_, False);
      usleep(4000);  // a mouse does not report more often
    }
  }
  Display* display_;
  Window window_;
  std::atomic<bool> over_ = false;
  std::thread thread_;
};

class Calls {
 public:
  void next() {
    constexpr GLenum colors[] = {GL_RGBA, GL_BGRA, GL_RGB, GL_COLOR_INDEX}, all[] = {GL_COLOR, GL_DEPTH, GL_STENCIL},
                     read[] = {GL_RGBA, GL_BGRA, GL_RGB, GL_DEPTH_COMPONENT, GL_STENCIL_INDEX};
    const int x = below(maximum), y = below(maximum), width = 1 + below(maximum - x), height = 1 + below(maximum - y);
    glWindowPos2i(x, y);
    switch (below(8)) {
      case 0:
      case 1:
        return glDrawPixels(width, height, colors[below(4)], GL_UNSIGNED_BYTE, image_.data());
      case 2:
        return glBitmap(width, height, 0, 0, 0, 0, image_.data());
      case 3:
        return glCopyPixels(below(maximum / 2), below(maximum / 2), width, height, all[below(3)]);
      case 4:
        return glReadPixels(x, y, width, height, read[below(5)], GL_UNSIGNED_BYTE, found_.data());
      case 5:
        return glClear(GL_COLOR_BUFFER_BIT | (below(2) ? GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT : 0));
      case 6:
        return glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, x, y, 1 << below(7), 1 << below(7), 0);
      default:
        // The software rasteriser uses the window's position for each primitive.
        glBegin(GL_TRIANGLES);
        for (int i = 0; i < 12; ++i) glColor3ub(255, 255, GLubyte(20 * i)), glVertex2i(below(maximum), below(maximum));
        glEnd();
    }
  }

 private:
  int below(int limit) { return int(chance_() % unsigned(limit)); }
  std::mt19937 chance_{5};
  std::vector<GLubyte> image_ = std::vector<GLubyte>(maximum * maximum * 4, 200), found_ = image_;
};

class MovingWindows : public testing::TestWithParam<const char*> {
 protected:
  MovingWindows() { setenv("lnx_SoftwareRendering", GetParam(), 1); }
  ~MovingWindows() override { unsetenv("lnx_SoftwareRendering"); }
};

TEST_P(MovingWindows, LeaveNoPixelsBehind) {
  XInitThreads();
  const Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8}), others;
  XSetWindowAttributes attributes{};
  attributes.background_pixel = grey;
  const Window below = XCreateWindow(others.display, DefaultRootWindow(others.display), 0, 0, areaWidth, areaHeight, 0,
                                     CopyFromParent, InputOutput, nullptr, CWBackPixel, &attributes);
  XMapWindow(others.display, below), XSync(others.display, False);
  const Window window = program.createWindow(maximum, maximum);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  glMatrixMode(GL_PROJECTION), glOrtho(0, maximum, 0, maximum, -1, 1);
  glDrawBuffer(GL_FRONT), glReadBuffer(GL_FRONT);
  {
    const WindowMover hand(others.display, window);
    Calls calls;
    for (int i = 0; i < 1500; ++i) calls.next();
    glFinish();
  }
  XUnmapWindow(others.display, window), XSync(others.display, False);
  XImage* const seen = XGetImage(others.display, below, 0, 0, areaWidth, areaHeight, AllPlanes, ZPixmap);
  int left = 0;
  for (int y = 0; y < areaHeight; ++y)
    for (int x = 0; x < areaWidth; ++x) left += (XGetPixel(seen, x, y) & 0xFFFFFF) != grey;
  XDestroyImage(seen);
  EXPECT_EQ(left, 0);
  glXMakeCurrent(program.display, None, nullptr);
}

INSTANTIATE_TEST_SUITE_P(, MovingWindows, testing::Values("0", "1"));

}  // namespace
