// A program for a test: GL and X draw into one pixmap, synchronised as GLX prescribes. The exit code is the number of
// the first check that fails.
#include <GL/gl.h>
#include <GL/glx.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <unistd.h>

#include <cstdint>
#include <thread>
#include <vector>

namespace {

constexpr int size = 64;
constexpr uint32_t red = 0xFF0000, green = 0x00FF00, blue = 0x0000FF, white = 0xFFFFFF;

Display* display;
Pixmap pixmap;
int lastError;

void drawWithX(uint32_t color, int x, int y, int width, int height) {
  const GC gc = XCreateGC(display, pixmap, 0, nullptr);
  XSetForeground(display, gc, color);
  XFillRectangle(display, pixmap, gc, x, y, unsigned(width), unsigned(height));
  XFreeGC(display, gc);
}
uint32_t seenByX(int x, int y) {
  XImage* image = XGetImage(display, pixmap, x, y, 1, 1, AllPlanes, ZPixmap);
  const auto pixel = uint32_t(XGetPixel(image, 0, 0) & 0xFFFFFF);
  XDestroyImage(image);
  return pixel;
}

// In X's coordinates: GL counts rows from the bottom.
void drawWithGl(uint32_t color, int x, int y, int width, int height) {
  glScissor(x, size - y - height, width, height);
  glClearColor(float(color >> 16 & 255) / 255, float(color >> 8 & 255) / 255, float(color & 255) / 255, 1);
  glClear(GL_COLOR_BUFFER_BIT);
}
uint32_t seenByGl(int x, int y) {
  uint8_t pixel[4];
  glReadPixels(x, size - 1 - y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
  return uint32_t(pixel[0]) << 16 | uint32_t(pixel[1]) << 8 | pixel[2];
}

// Can a context read from the drawable while it renders to a window?
bool readsBesideWindow(XVisualInfo* visual, GLXPixmap drawable, GLXContext context) {
  const Window root = DefaultRootWindow(display);
  XSetWindowAttributes attributes{};
  attributes.colormap = XCreateColormap(display, root, visual->visual, AllocNone);
  const Window window = XCreateWindow(display, root, 0, 0, size, size, 0, visual->depth, InputOutput, visual->visual,
                                      CWColormap, &attributes);
  drawWithX(white, 0, 0, size, size);
  if (!glXMakeContextCurrent(display, window, drawable, context) || seenByGl(5, 5) != white) return false;
  drawWithX(blue, 0, 0, size, size);
  glXWaitX();
  return seenByGl(5, 5) == blue;
}

// Several threads draw and synchronise at the same time, one of them with the display locked. None may lose a column.
bool keepsColumnsOfThreads(XVisualInfo* visual, GLXPixmap drawable) {
  constexpr int columns = 20;
  const auto draw = [&](int part) {
    const GLXContext context = glXCreateContext(display, visual, nullptr, False);
    glXMakeCurrent(display, drawable, context);
    glEnable(GL_SCISSOR_TEST);
    for (int x = part * columns; x < (part + 1) * columns; ++x) {
      if (part == 1) XLockDisplay(display);
      (part == 2 ? drawWithX : drawWithGl)(red, x, 0, 1, size);
      glXWaitX();
      if (part == 1) XUnlockDisplay(display);
    }
    glXMakeCurrent(display, None, nullptr);
    glXDestroyContext(display, context);
  };
  std::vector<std::thread> threads;
  for (const int part : {0, 1, 2}) threads.emplace_back(draw, part);
  for (std::thread& thread : threads) thread.join();
  for (int x = 0; x < 3 * columns; ++x)
    if (seenByX(x, 5) != red) return false;
  return true;
}

}  // namespace

int main() {
  alarm(60);  // ends the program if its threads wait for each other for ever
  XInitThreads();
  display = XOpenDisplay(nullptr);
  XSetErrorHandler([](Display*, XErrorEvent* error) { return lastError = error->error_code; });
  int wanted[] = {GLX_RGBA, GLX_RED_SIZE, 8, None};
  XVisualInfo* visual = glXChooseVisual(display, 0, wanted);
  const Window root = DefaultRootWindow(display);
  if (glXCreateGLXPixmap(display, visual, XCreatePixmap(display, root, size, size, 8)) || lastError != BadMatch)
    return 1;
  lastError = 0;
  pixmap = XCreatePixmap(display, root, size, size, unsigned(visual->depth));
  drawWithX(red, 0, 0, size, size);
  const GLXPixmap drawable = glXCreateGLXPixmap(display, visual, pixmap);
  const GLXContext context = glXCreateContext(display, visual, nullptr, False);
  if (!drawable || !glXMakeCurrent(display, drawable, context)) return 2;
  if (seenByGl(5, 5) != red) return 3;

  glEnable(GL_SCISSOR_TEST);
  drawWithGl(blue, 0, 0, 32, 16);
  glFlush();
  if (seenByX(31, 15) != blue || seenByX(32, 15) != red || seenByX(31, 16) != red) return 4;

  drawWithX(green, 16, 0, 32, 8);
  glXWaitX();
  if (seenByGl(16, 7) != green || seenByGl(15, 7) != blue || seenByGl(16, 8) != blue) return 5;

  drawWithX(white, 0, 60, 4, 4);  // has to stay, as GL does not draw there
  drawWithGl(blue, 0, 0, 64, 8);
  glXWaitGL();
  if (seenByX(16, 7) != blue || seenByX(3, 60) != white) return 6;

  drawWithGl(green, 0, 0, 8, 8);
  glXMakeCurrent(display, None, nullptr);
  if (seenByX(7, 7) != green || seenByX(8, 7) != blue) return 7;

  glXMakeCurrent(display, drawable, context);
  glDisable(GL_SCISSOR_TEST);
  glBegin(GL_QUADS);
  glVertex2i(-1, -1), glVertex2i(1, -1);
  glFlush();  // refused, without any effect on the quad
  glVertex2i(1, 1), glVertex2i(-1, 1);
  glEnd();
  if (seenByGl(5, 5) != white || glGetError() != GL_INVALID_OPERATION) return 8;

  if (!readsBesideWindow(visual, drawable, context)) return 9;
  glXMakeCurrent(display, None, nullptr);
  for (int round = 0; round < 3; ++round) {
    drawWithX(blue, 0, 0, size, size);
    if (!keepsColumnsOfThreads(visual, drawable)) return 10;
  }
  glXDestroyGLXPixmap(display, drawable);

  // Programs may take the depth from GLX_BUFFER_SIZE: 32 with alpha, although such windows have a depth of 24.
  const int alpha[] = {GLX_DRAWABLE_TYPE, GLX_PIXMAP_BIT, GLX_ALPHA_SIZE, 8, None};
  int count = 0, bits = 0;
  GLXFBConfig* const configs = glXChooseFBConfig(display, 0, alpha, &count);
  if (!count || glXGetFBConfigAttrib(display, configs[0], GLX_BUFFER_SIZE, &bits) ||
      !glXCreatePixmap(display, configs[0], XCreatePixmap(display, root, size, size, unsigned(bits)), nullptr))
    return 11;
  return lastError ? 12 : 0;
}
