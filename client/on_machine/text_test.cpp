// Text that OpenGL draws with an X font must look like the server's own.
#include <GL/gl.h>

#include <string>

#include "client/on_machine/program.h"

namespace {

constexpr unsigned width = 120, height = 20;
constexpr int left = 3, baseline = 6;  // from the lower left corner

TEST(Text, MatchesTheServersText) {
  const Program program;
  Display* const display = program.display;
  const std::string text = "Ag{jy}W |_\x80M";
  const XFontStruct* font = XLoadQueryFont(display, "fixed");
  ASSERT_TRUE(font);

  const Pixmap wanted = XCreatePixmap(display, DefaultRootWindow(display), width, height, 1);
  const GC gc = XCreateGC(display, wanted, 0, nullptr);
  XSetForeground(display, gc, 0);
  XFillRectangle(display, wanted, gc, 0, 0, width, height);
  XSetForeground(display, gc, 1);
  XSetFont(display, gc, font->fid);
  XDrawString(display, wanted, gc, left, int(height) - baseline, text.data(), int(text.size()));
  XImage* image = XGetImage(display, wanted, 0, 0, width, height, 1, XYPixmap);
  ASSERT_TRUE(image);

  const Window window = program.createWindow(width, height);
  ASSERT_TRUE(glXMakeCurrent(display, window, program.createContext()));
  glPixelStorei(GL_UNPACK_ROW_LENGTH, 77);
  const GLuint lists = glGenLists(256);
  glXUseXFont(font->fid, 0, 256, int(lists));
  GLint kept;
  glGetIntegerv(GL_UNPACK_ROW_LENGTH, &kept);
  EXPECT_EQ(kept, 77);

  glClear(GL_COLOR_BUFFER_BIT);
  glOrtho(0, width, 0, height, -1, 1);
  glRasterPos2i(left, baseline);
  glListBase(lists);
  glCallLists(GLsizei(text.size()), GL_UNSIGNED_BYTE, text.data());
  std::vector<GLubyte> red(width * height);
  glPixelStorei(GL_PACK_ALIGNMENT, 1);
  glReadPixels(0, 0, width, height, GL_RED, GL_UNSIGNED_BYTE, red.data());
  std::string seen, expected;
  for (unsigned y = 0; y < height; ++y, seen += '\n', expected += '\n')
    for (unsigned x = 0; x < width; ++x) {
      seen += red[(height - 1 - y) * width + x] ? '#' : '.';
      expected += XGetPixel(image, int(x), int(y)) ? '#' : '.';
    }
  XDestroyImage(image);
  EXPECT_NE(expected.find('#'), std::string::npos);
  EXPECT_EQ(seen, expected);
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

}  // namespace
