// What programs draw must be what the screen shows.
#include <cstdint>

#include "client/on_machine/program.h"
// Behind the test library, as all of X.
#include <X11/Xutil.h>

namespace {

constexpr std::uint32_t red = 0xFF0000, green = 0x00FF00, blue = 0x0000FF;

void clear(std::uint32_t color) {
  const auto part = [color](int shift) { return static_cast<float>(color >> shift & 0xFF) / 255; };
  glClearColor(part(16), part(8), part(0), 1);
  glClear(GL_COLOR_BUFFER_BIT);
}

class Picture : public testing::Test {
 protected:
  // What the screen shows at this place.
  std::uint32_t pixel(int x, int y) const {
    XImage* image = XGetImage(program.display, DefaultRootWindow(program.display), x, y, 1, 1, AllPlanes, ZPixmap);
    const auto value = static_cast<std::uint32_t>(XGetPixel(image, 0, 0)) & 0xFFFFFF;
    XDestroyImage(image);
    return value;
  }
  void swap(Window window) const {
    glXSwapBuffers(program.display, window);
    glFinish();
  }

  const Program program;
};

TEST_F(Picture, showsWhatWasClearedAfterTheSwap) {
  const Window window = program.createWindow(200, 100, 30, 40);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  clear(red);
  swap(window);
  for (const auto& [x, y] : {std::pair{30, 40}, {229, 139}}) EXPECT_EQ(pixel(x, y), red) << x << ", " << y;
  for (const auto& [x, y] : {std::pair{29, 40}, {230, 139}, {30, 39}, {229, 140}}) EXPECT_NE(pixel(x, y), red);

  glEnable(GL_SCISSOR_TEST);
  glScissor(0, 0, 50, 10);  // from the lower left corner
  clear(green);
  EXPECT_EQ(pixel(30, 139), red);
  swap(window);
  EXPECT_EQ(pixel(30, 139), green);
  EXPECT_EQ(pixel(79, 130), green);
  EXPECT_EQ(pixel(80, 130), red);
  EXPECT_EQ(pixel(30, 129), red);
}

}  // namespace
