// glXUseXFont: display lists that draw the characters of an X font.
#include <GL/glx.h>

#include <algorithm>
#include <vector>

#include "platform/gl/glx_errors.h"

namespace {

// While it lives, glBitmap reads tightly packed bitmaps. Afterwards the program's pixel store parameters are restored.
class BitmapLayout {
 public:
  BitmapLayout() {
    for (size_t i = 0; i < std::size(wanted); ++i) {
      glGetIntegerv(wanted[i].name, &before_[i]);
      glPixelStorei(wanted[i].name, wanted[i].value);
    }
  }
  ~BitmapLayout() {
    for (size_t i = 0; i < std::size(wanted); ++i) glPixelStorei(wanted[i].name, before_[i]);
  }

 private:
  static constexpr struct {
    GLenum name;
    GLint value;
  } wanted[] = {{GL_UNPACK_SWAP_BYTES, 0}, {GL_UNPACK_LSB_FIRST, 0},   {GL_UNPACK_ROW_LENGTH, 0},
                {GL_UNPACK_SKIP_ROWS, 0},  {GL_UNPACK_SKIP_PIXELS, 0}, {GL_UNPACK_ALIGNMENT, 1}};
  GLint before_[std::size(wanted)];
};

const XCharStruct* ownMetrics(const XFontStruct& font, unsigned character) {
  const unsigned row = character >> 8, column = character & 255;
  if (row < font.min_byte1 || row > font.max_byte1 || column < font.min_char_or_byte2 ||
      column > font.max_char_or_byte2)
    return nullptr;
  if (!font.per_char) return &font.min_bounds;  // all characters have the same metrics
  const unsigned columns = font.max_char_or_byte2 - font.min_char_or_byte2 + 1;
  const XCharStruct* metrics = &font.per_char[(row - font.min_byte1) * columns + column - font.min_char_or_byte2];
  const bool there = metrics->width || metrics->lbearing || metrics->rbearing || metrics->ascent || metrics->descent;
  return there ? metrics : nullptr;
}

// The server draws the default character in place of missing ones. Null: the default character is missing, too.
const XCharStruct* metricsOf(const XFontStruct& font, unsigned character) {
  const XCharStruct* own = ownMetrics(font, character);
  return own ? own : ownMetrics(font, font.default_char);
}

// Has the server draw single characters into a pixmap, and reads them back.
class GlyphPixmap {
 public:
  GlyphPixmap(Display* display, Font font, const XFontStruct& metrics)
      : display_(display),
        width_(unsigned(std::max(metrics.max_bounds.rbearing - metrics.min_bounds.lbearing, 1))),
        height_(unsigned(std::max(metrics.max_bounds.ascent + metrics.max_bounds.descent, 1))),
        pixels_(XCreatePixmap(display, DefaultRootWindow(display), width_, height_, 1)),
        gc_(XCreateGC(display, pixels_, 0, nullptr)) {
    XSetFont(display, gc_, font);
  }
  ~GlyphPixmap() {
    XFreeGC(display_, gc_);
    XFreePixmap(display_, pixels_);
  }
  GlyphPixmap(const GlyphPixmap&) = delete;
  GlyphPixmap& operator=(const GlyphPixmap&) = delete;

  // The bitmap of the character's bounding box, bottom row first as for glBitmap. Empty: no pixels.
  std::vector<GLubyte> draw(unsigned character, const XCharStruct& metrics) {
    const int width = metrics.rbearing - metrics.lbearing, height = metrics.ascent + metrics.descent;
    if (width <= 0 || height <= 0) return {};
    XSetForeground(display_, gc_, 0);
    XFillRectangle(display_, pixels_, gc_, 0, 0, width_, height_);
    XSetForeground(display_, gc_, 1);
    const XChar2b text = {static_cast<unsigned char>(character >> 8), static_cast<unsigned char>(character)};
    XDrawString16(display_, pixels_, gc_, -metrics.lbearing, metrics.ascent, &text, 1);
    XImage* image = XGetImage(display_, pixels_, 0, 0, unsigned(width), unsigned(height), 1, XYPixmap);
    if (!image) return {};
    const size_t rowBytes = size_t(width + 7) / 8;
    std::vector<GLubyte> bits(rowBytes * size_t(height));
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        if (XGetPixel(image, x, y)) bits[size_t(height - 1 - y) * rowBytes + size_t(x / 8)] |= GLubyte(0x80 >> x % 8);
    XDestroyImage(image);
    return bits;
  }

 private:
  Display* display_;
  unsigned width_, height_;
  Pixmap pixels_;
  GC gc_;
};

}  // namespace

extern "C" void glXUseXFont(Font font, int first, int count, int listBase) {
  Display* display = glXGetCurrentDisplay();
  if (!display) return;
  GLint list = 0;
  glGetIntegerv(GL_LIST_INDEX, &list);
  if (list) return reportGlxError(display, GlxBadContextState, GlxUseXFont, font);
  XFontStruct* metrics = XQueryFont(display, font);
  if (!metrics) return reportXError(display, BadFont, GlxUseXFont, font);
  {
    const BitmapLayout layout;
    GlyphPixmap sheet(display, font, *metrics);
    for (int i = 0; i < count; ++i) {
      const unsigned character = unsigned(first) + unsigned(i);
      glNewList(GLuint(listBase) + GLuint(i), GL_COMPILE);
      if (const XCharStruct* box = metricsOf(*metrics, character)) {
        const std::vector<GLubyte> bits = sheet.draw(character, *box);
        if (bits.empty())
          glBitmap(0, 0, 0, 0, box->width, 0, nullptr);
        else
          glBitmap(box->rbearing - box->lbearing, box->ascent + box->descent, GLfloat(-box->lbearing), box->descent,
                   box->width, 0, bits.data());
      }
      glEndList();
    }
  }
  XFreeFontInfo(nullptr, metrics, 1);
}
