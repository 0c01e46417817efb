// What programs draw must be what the screen shows.
#include <cstdint>

#include "client/on_machine/program.h"
// X's headers come after the test library's, which their macros would break.
#include <X11/Xutil.h>

namespace {

constexpr std::uint32_t red = 0xFF0000, green = 0x00FF00, blue = 0x0000FF;

// Takes 0xRRGGBB and scales each byte to 0..1, so red gives (1, 0, 0). The clear reaches the
// buffer chosen by glDrawBuffer and obeys the current scissor and color mask, which several tests
// rely on.
void clear(std::uint32_t color) {
  const auto part = [color](int shift) { return static_cast<float>(color >> shift & 0xFF) / 255; };
  glClearColor(part(16), part(8), part(0), 1);
  glClear(GL_COLOR_BUFFER_BIT);
}

// The parameter is lnx_PrivateBuffers: windows draw to parts of the screen's buffers, or to their own.
class Picture : public testing::TestWithParam<const char*> {
 protected:
  // Members are constructed before this body runs, so the variable is set for what a test does
  // with program afterwards, such as creating contexts.
  Picture() { setenv("lnx_PrivateBuffers", GetParam(), 1); }
  ~Picture() override { unsetenv("lnx_PrivateBuffers"); }

  // The colour on the screen at this position.
  std::uint32_t pixel(int x, int y) const {
    // Reading the root window gives what is really visible there, whichever window it belongs to.
    // Positions are therefore screen positions with y counted downwards, unlike GL's window
    // coordinates. The mask drops bits above the 24 color bits.
    XImage* image = XGetImage(program.display, DefaultRootWindow(program.display), x, y, 1, 1, AllPlanes, ZPixmap);
    const auto value = static_cast<std::uint32_t>(XGetPixel(image, 0, 0)) & 0xFFFFFF;
    XDestroyImage(image);
    return value;
  }
  // Without glFinish the swap could still be pending when pixel() reads the screen. It waits for
  // the current context, so that context must be the one whose work is to be seen.
  void swap(Window window) const {
    glXSwapBuffers(program.display, window);
    glFinish();
  }

  const Program program;
};

INSTANTIATE_TEST_SUITE_P(, Picture, testing::Values("0", "1"));

TEST_P(Picture, ShowsWhatIsClearedAfterASwap) {
  const Window window = program.createWindow(200, 100, 30, 40);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  clear(red);
  swap(window);
  // The window covers x 30 to 229 and y 40 to 139. These are its first and last pixels; the next
  // line looks one pixel beyond each edge.
  for (const auto& [x, y] : {std::pair{30, 40}, {229, 139}}) EXPECT_EQ(pixel(x, y), red) << x << ", " << y;
  for (const auto& [x, y] : {std::pair{29, 40}, {230, 139}, {30, 39}, {229, 140}}) EXPECT_NE(pixel(x, y), red);

  glEnable(GL_SCISSOR_TEST);
  // On the screen this is x 30 to 79 and y 130 to 139, since GL counts rows from the bottom. The
  // pixel stays red until the swap because the clear goes to the back buffer.
  glScissor(0, 0, 50, 10);  // from the lower left corner
  clear(green);
  EXPECT_EQ(pixel(30, 139), red);
  swap(window);
  EXPECT_EQ(pixel(30, 139), green);
  EXPECT_EQ(pixel(79, 130), green);
  EXPECT_EQ(pixel(80, 130), red);
  EXPECT_EQ(pixel(30, 129), red);
}

TEST_P(Picture, ShowsFrontBufferDrawsImmediately) {
  const Window window = program.createWindow(20, 20);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  clear(blue);
  // The back buffer stays blue while the front turns green, so the later swap proves that the two
  // were separate.
  glDrawBuffer(GL_FRONT);
  clear(green);
  glFinish();
  EXPECT_EQ(pixel(0, 0), green);
  EXPECT_EQ(pixel(19, 19), green);
  swap(window);
  EXPECT_EQ(pixel(19, 19), blue);
}

// A clear takes effect after the swap that was requested before it, however busy the chip is.
TEST_P(Picture, KeepsTheOrderOfSwapsAndClears) {
  const Window window = program.createWindow(200, 200);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  clear(blue);
  glDrawBuffer(GL_FRONT);
  // The swap would cover the screen with the back buffer's image. If the clear overtook it, the
  // pixel read afterwards would not be green.
  for (int i = 0; i < 30; ++i) {
    glXSwapBuffers(program.display, window);
    clear(green);
    glFinish();
    ASSERT_EQ(pixel(i, 199 - i), green) << i;
  }
}

TEST_P(Picture, ClearsWithTheCurrentColorMask) {
  const Window window = program.createWindow(20, 20);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  const auto drawNothing = [] {  // an empty primitive still validates
    glBegin(GL_POINTS);
    glEnd();
  };
  clear(blue);
  // Starting from 0x0000FF, the first masked clear writes just red and gives 0xFF00FF. The second
  // writes green and blue and gives 0xFFFF00, which is red | green. A clear that ignored its mask
  // or used the previous one would end differently.
  glColorMask(GL_TRUE, GL_FALSE, GL_FALSE, GL_TRUE);
  drawNothing();
  clear(red | green);
  glColorMask(GL_FALSE, GL_TRUE, GL_TRUE, GL_TRUE);
  drawNothing();
  clear(green);
  swap(window);
  EXPECT_EQ(pixel(10, 10), red | green);
}

// Each context draws with its own state, whichever was current in between.
TEST_P(Picture, AlternatesBetweenTwoContexts) {
  const Window window = program.createWindow(100, 100, 20, 20);
  const GLXContext contexts[] = {program.createContext(), program.createContext()};
  const std::uint32_t colors[] = {red, green};
  // Turns 0 and 1 set up each context, 2 and 3 set nothing and depend on the state being kept, and
  // 4 and 5 change it. Each turn clears only part of the window, so the other half must survive in
  // the back buffer across swaps.
  for (int turn = 0; turn < 6; ++turn) {
    const int own = turn % 2;
    ASSERT_TRUE(glXMakeCurrent(program.display, window, contexts[own]));
    if (turn < 2) {  // its own half of the window, as lasting state
      glEnable(GL_SCISSOR_TEST);
      glScissor(50 * own, 0, 50, 100);
      const float shade = static_cast<float>(own);
      glClearColor(1 - shade, shade, 0, 1);
    } else if (turn >= 4) {
      // The lower half of its own half: screen rows 70 to 119 turn blue, while row 20 keeps the
      // color of earlier turns.
      glScissor(50 * own, 0, 50, 50);
      glClearColor(0, 0, 1, 1);
    }
    glClear(GL_COLOR_BUFFER_BIT);
    swap(window);
    EXPECT_EQ(pixel(20 + 50 * own, 20), colors[own]) << turn;
    EXPECT_EQ(pixel(69 + 50 * own, 119), turn < 4 ? colors[own] : blue) << turn;
    // In turn 0 the other context has not drawn its half yet.
    if (turn > 0) {
      EXPECT_EQ(pixel(119 - 50 * own, 20), colors[1 - own]) << turn;
    }
  }
}

// Draws are clipped to the visible part of their window, wherever it moves.
TEST_P(Picture, IsClippedToTheVisibleWindow) {
  const Window below = program.createWindow(200, 200, 100, 100);
  const Window above = program.createWindow(50, 50, 150, 150);
  const GLXContext first = program.createContext(), second = program.createContext();
  ASSERT_TRUE(glXMakeCurrent(program.display, above, second));
  clear(blue);
  swap(above);
  ASSERT_TRUE(glXMakeCurrent(program.display, below, first));
  clear(red);
  swap(below);
  // The upper window covers 150 to 199 in both directions, so these pairs lie on either side of
  // its corners.
  EXPECT_EQ(pixel(149, 175), red);
  EXPECT_EQ(pixel(150, 175), blue);
  EXPECT_EQ(pixel(199, 199), blue);
  EXPECT_EQ(pixel(200, 200), red);

  XMoveWindow(program.display, above, 250, 250);  // partly outside of the other
  XMoveWindow(program.display, below, 90, 100);
  // The server must have moved both windows before the clear and swaps, which are to use the new
  // positions.
  XSync(program.display, False);
  clear(green);
  glXSwapBuffers(program.display, above);  // shows its earlier image while another window is current
  swap(below);
  // The lower window now covers x 90 to 289 and y 100 to 299. (175, 175) was under the other
  // window before, and (299, 299) is where that one sticks out.
  EXPECT_EQ(pixel(90, 100), green);
  EXPECT_EQ(pixel(175, 175), green);
  EXPECT_EQ(pixel(249, 260), green);
  EXPECT_EQ(pixel(250, 260), blue);
  EXPECT_EQ(pixel(299, 299), blue);
  EXPECT_NE(pixel(249, 300), green);
}

// Creates a window in the overlay planes, which does not cover the pixels below it. None: the screen has no such
// planes.
Window coverInPlanes(Display* display, int x, int y, unsigned side) {
  XVisualInfo wanted{};
  wanted.depth = 8;
  int count;
  XVisualInfo* const visual = XGetVisualInfo(display, VisualDepthMask, &wanted, &count);
  if (!visual) return None;
  XSetWindowAttributes attributes{};
  const Window root = DefaultRootWindow(display);
  // A window whose depth differs from its parent's needs its own colormap and a border pixel; the
  // defaults copied from the parent would make XCreateWindow fail.
  attributes.colormap = XCreateColormap(display, root, visual->visual, AllocNone);
  const Window window = XCreateWindow(display, root, x, y, side, side, 0, 8, InputOutput, visual->visual,
                                      CWColormap | CWBorderPixel, &attributes);
  XFree(visual);
  XMapWindow(display, window);
  return window;
}

// A window that moves keeps its back buffer, depths and stencils.
TEST_P(Picture, MovesAllBuffersWithTheWindow) {
  // Hides the fixture's program to get depth and stencil buffers. swap() would use the fixture's
  // display, so this test calls glXSwapBuffers itself.
  const Program program({GLX_RGBA, GLX_DOUBLEBUFFER, GLX_DEPTH_SIZE, 24, GLX_STENCIL_SIZE, 8});
  const Window neighbour = program.createWindow(200, 200, 150, 150), window = program.createWindow(100, 100, 10, 10);
  const GLXContext context = program.createContext();
  const auto clearAll = [](float depth, int stencil) {
    glClearDepth(depth);
    glClearStencil(stencil);
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
  };
  ASSERT_TRUE(glXMakeCurrent(program.display, neighbour, context));
  clear(blue);
  // The window later moves over this neighbour. If it picked up these values, the final rectangle
  // would fail both the depth and the stencil test.
  clearAll(0, 7);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, context));
  clear(red);
  clearAll(1, 3);
  glEnable(GL_SCISSOR_TEST);
  glScissor(0, 0, 50, 100);
  clearAll(0.25F, 3);
  glDisable(GL_SCISSOR_TEST);
  glFinish();
  const Window cover = coverInPlanes(program.display, 180, 150, 70);
  // Both positions lie over the neighbour and overlap each other and the cover. Syncing after each
  // move makes the server carry them out one by one.
  for (const auto& [x, y] : {std::pair{200, 180}, {170, 190}}) {
    XMoveWindow(program.display, window, x, y);
    XSync(program.display, False);
  }
  if (cover) XDestroyWindow(program.display, cover);
  glEnable(GL_DEPTH_TEST);
  glEnable(GL_STENCIL_TEST);
  glStencilFunc(GL_EQUAL, 3, 255);
  glColor3f(0, 1, 0);
  // With the default GL_LESS, 0.5 fails against 0.25 in the left half, which stays red, and passes
  // against 1 in the right half, which turns green. Stencil 3 must have survived everywhere for
  // that.
  glRectf(-1, -1, 1, 1);  // at depth 0.5
  glXSwapBuffers(program.display, window);
  glFinish();
  for (const int y : {190, 289}) {
    EXPECT_EQ(pixel(170, y), red);
    EXPECT_EQ(pixel(219, y), red);
    EXPECT_EQ(pixel(220, y), green);
    EXPECT_EQ(pixel(269, y), green);
  }
}

TEST_P(Picture, FollowsTheWindowInSoftware) {
  const Window window = program.createWindow(100, 100, 10, 10);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext("lnx_SoftwareRendering", "1")));
  clear(red);
  // One part is drawn after each move: the left half in blue at x 150, then the third quarter in
  // green | blue at x 180. The last quarter keeps the red from before both moves, so the final
  // window shows blue from 180, green | blue from 230 and red at 279.
  for (const int x : {150, 180}) {
    XMoveWindow(program.display, window, x, 50);
    XSync(program.display, False);
    glColor3f(0, x == 180, 1);
    glRectf(x == 180 ? 0.0F : -1.0F, -1, x == 180 ? 0.5F : 0.0F, 1);
  }
  swap(window);
  EXPECT_EQ(pixel(180, 50), blue);
  EXPECT_EQ(pixel(229, 149), blue);
  EXPECT_EQ(pixel(230, 149), green | blue);
  EXPECT_EQ(pixel(279, 50), red);
}

TEST_P(Picture, FollowsTheWindowsSize) {
  const Window window = program.createWindow(100, 100, 10, 10);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  // Growing and then shrinking covers both directions. The window starts at 10, so its last pixel
  // is at size + 9; the one beside it must be black again after the shrink from 300 to 40.
  for (const int size : {100, 300, 40}) {
    XResizeWindow(program.display, window, unsigned(size), unsigned(size));
    XSync(program.display, False);
    glViewport(0, 0, size, size);
    clear(size == 300 ? green : red);
    swap(window);
    EXPECT_EQ(pixel(10, 10), size == 300 ? green : red) << size;
    EXPECT_EQ(pixel(size + 9, size + 9), size == 300 ? green : red) << size;
    EXPECT_EQ(pixel(size + 10, size + 9), 0u) << size;
  }
}

// The server resizes the window at some time between the program's request and the end of the frame.
TEST_P(Picture, IsCompleteRightAfterAResize) {
  const Window window = program.createWindow(160, 160);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  for (const int size : {320, 80, 160}) {
    XResizeWindow(program.display, window, unsigned(size), unsigned(size));
    // No XSync comes before the clear, so the resize may not have happened yet; it has by the time
    // the rectangle is drawn. Both must still fill the new size, with green in the upper right
    // quarter only.
    glViewport(0, 0, size, size);
    clear(red);
    XSync(program.display, False);
    glColor3f(0, 1, 0);
    glRectf(0, 0, 1, 1);
    swap(window);
    EXPECT_EQ(pixel(size - 1, 0), green) << size;
    EXPECT_EQ(pixel(0, 0), red) << size;
    EXPECT_EQ(pixel(size - 1, size - 1), red) << size;
  }
}

// A window with so many clip rectangles needs more than one command buffer for its copy to the screen.
TEST_P(Picture, ShowsBetweenManyWindows) {
  const Window below = program.createWindow(300, 300);
  // A grid of ten by ten with gaps of 20 pixels: i = 37 is at column 7, row 3, so at (220, 100).
  for (int i = 0; i < 100; ++i) program.createWindow(10, 10, 10 + i % 10 * 30, 10 + i / 10 * 30);
  ASSERT_TRUE(glXMakeCurrent(program.display, below, program.createContext()));
  clear(red);
  swap(below);
  for (int i = 0; i < 100; ++i) {
    const int x = 10 + i % 10 * 30, y = 10 + i / 10 * 30;
    // Nothing is drawn in the small windows, so red here would mean that the copy ignored the clip
    // rectangles.
    EXPECT_EQ(pixel(x, y), 0u) << i;
    EXPECT_EQ(pixel(x - 1, y + 9), red) << i;
    EXPECT_EQ(pixel(x + 10, y), red) << i;
  }
}

TEST_P(Picture, RecoversFromAWindowWithoutMemory) {
  const Window window = program.createWindow(50, 50);
  ASSERT_TRUE(glXMakeCurrent(program.display, window, program.createContext()));
  // The first size has 64 million pixels per buffer, the second 200,000. Only the second frame's
  // picture is checked, but GL errors stay recorded until read, so the check below covers both
  // frames.
  for (const unsigned height : {16000u, 50u}) {
    XResizeWindow(program.display, window, 4000, height);
    XSync(program.display, False);
    clear(red);
    swap(window);
  }
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
  EXPECT_EQ(pixel(900, 49), red);
}

}  // namespace
