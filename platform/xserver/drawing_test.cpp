// Drawing requests on a small bitmap, compared as text.
#include <functional>

#include "platform/xserver/test_server.h"

namespace {

struct Board {
  Display* display;
  Pixmap pixmap = 0;
  GC gc = nullptr;

  static constexpr int width = 10, height = 8;

  // Draws on a new bitmap and returns it as text, with '#' for set pixels.
  std::string draw(const std::function<void(Board&)>& act) {
    pixmap = XCreatePixmap(display, DefaultRootWindow(display), width, height, 1);
    gc = XCreateGC(display, pixmap, 0, nullptr);
    XSetForeground(display, gc, 0);
    XFillRectangle(display, pixmap, gc, 0, 0, width, height);
    XSetForeground(display, gc, 1);
    XSetBackground(display, gc, 0);
    act(*this);
    std::string picture = read();
    XFreeGC(display, gc);
    XFreePixmap(display, pixmap);
    return picture;
  }
  std::string read() {
    XImage* image = XGetImage(display, pixmap, 0, 0, width, height, 1, XYPixmap);
    std::string picture;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) picture += XGetPixel(image, x, y) ? '#' : '.';
      picture += '\n';
    }
    XDestroyImage(image);
    return picture;
  }
};

struct Row {
  const char* what;
  std::function<void(Board&)> act;
  const char* picture;
};

TEST(Drawing, CoversTheRightPixels) {
  TestServer server;
  Board board{XOpenDisplay(server.display.c_str())};
  ASSERT_TRUE(board.display);
  const Row table[] = {
      {"a thin bent line inverts each pixel once",
       [](Board& b) {
         XSetFunction(b.display, b.gc, GXxor);
         XPoint points[] = {{1, 1}, {7, 1}, {7, 5}, {1, 5}, {1, 1}};
         XDrawLines(b.display, b.pixmap, b.gc, points, 5, CoordModeOrigin);
         XDrawLine(b.display, b.pixmap, b.gc, 3, 3, 5, 3);
       },
       "..........\n.#######..\n.#.....#..\n.#.###.#..\n.#.....#..\n.#######..\n..........\n..........\n"},
      {"a wide line with square ends, and a butt one",
       [](Board& b) {
         XSetLineAttributes(b.display, b.gc, 2, LineSolid, CapProjecting, JoinMiter);
         XDrawLine(b.display, b.pixmap, b.gc, 2, 2, 6, 2);
         XSetLineAttributes(b.display, b.gc, 3, LineSolid, CapButt, JoinMiter);
         XDrawLine(b.display, b.pixmap, b.gc, 2, 6, 6, 6);
       },
       "..........\n.######...\n.######...\n..........\n..........\n..####....\n..####....\n..####....\n"},
      {"a triangle has its left and upper edge only",
       [](Board& b) {
         XPoint points[] = {{1, 1}, {7, 1}, {1, 7}};
         XFillPolygon(b.display, b.pixmap, b.gc, points, 3, Convex, CoordModeOrigin);
       },
       "..........\n.######...\n.#####....\n.####.....\n.###......\n.##.......\n.#........\n..........\n"},
      {"a full circle", [](Board& b) { XFillArc(b.display, b.pixmap, b.gc, 1, 0, 8, 8, 0, 360 * 64); }, nullptr},
      {"an arc with butt caps ends flat in spite of round joins",
       [](Board& b) {
         XSetLineAttributes(b.display, b.gc, 3, LineSolid, CapButt, JoinRound);
         XDrawArc(b.display, b.pixmap, b.gc, -5, -1, 11, 11, 0, 90 * 64);
       },
       ".#####....\n...####...\n....####..\n.....###..\n.....###..\n..........\n..........\n..........\n"},
      {"dashes",
       [](Board& b) {
         XSetLineAttributes(b.display, b.gc, 0, LineOnOffDash, CapButt, JoinMiter);
         const char dashes[] = {3, 1};
         XSetDashes(b.display, b.gc, 1, dashes, 2);
         XDrawLine(b.display, b.pixmap, b.gc, 0, 2, 9, 2);
       },
       "..........\n..........\n##.###.###\n..........\n..........\n..........\n..........\n..........\n"},
      {"a copy onto itself, through clip rectangles",
       [](Board& b) {
         XFillRectangle(b.display, b.pixmap, b.gc, 0, 0, 4, 4);
         XCopyArea(b.display, b.pixmap, b.pixmap, b.gc, 0, 0, 5, 5, 2, 1);
         XRectangle open[] = {{0, 0, 2, 8}, {8, 0, 1, 8}};
         XSetClipRectangles(b.display, b.gc, 0, 0, open, 2, Unsorted);
         XFillRectangle(b.display, b.pixmap, b.gc, 0, 6, 10, 1);
       },
       "####......\n######....\n######....\n######....\n..####....\n..........\n##......#.\n..........\n"},
      {"a stipple that starts at its origin",
       [](Board& b) {
         const char bits[] = {1, 2};  // two by two, a diagonal
         Pixmap stipple = XCreateBitmapFromData(b.display, b.pixmap, bits, 2, 2);
         XSetStipple(b.display, b.gc, stipple);
         XSetTSOrigin(b.display, b.gc, 1, 0);
         XSetFillStyle(b.display, b.gc, FillStippled);
         XFillRectangle(b.display, b.pixmap, b.gc, 0, 0, 4, 3);
         XFreePixmap(b.display, stipple);
       },
       ".#.#......\n#.#.......\n.#.#......\n..........\n..........\n..........\n..........\n..........\n"},
      {"text on its background",
       [](Board& b) {
         Font font = XLoadFont(b.display, "fixed");
         XFillRectangle(b.display, b.pixmap, b.gc, 0, 0, 10, 8);
         XDrawImageString(b.display, b.pixmap, b.gc, 1, 7, "T", 1);
         XUnloadFont(b.display, font);
       },
       "######.###\n#..#...###\n#..#...###\n#..#...###\n#..#...###\n#..#...###\n#..#...###\n#......###\n"},
  };
  for (const Row& row : table) {
    SCOPED_TRACE(row.what);
    std::string picture = board.draw(row.act);
    if (row.picture) {
      EXPECT_EQ(picture, row.picture);
    } else {
      // Only checks the area: a circle with a diameter of 8 covers about 50 pixels.
      int area = 0;
      for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x) area += picture[size_t(y * 11 + x + 1)] == '#';
      EXPECT_NEAR(area, 50, 6);
    }
  }
  XCloseDisplay(board.display);
}

TEST(Colors, SupportTheNamesOfTheX11List) {
  TestServer server;
  Display* const display = XOpenDisplay(server.display.c_str());
  const struct {
    const char* name;
    int red, green, blue;
  } rows[] = {{"LightSteelBlue2", 188, 210, 238}, {"light goldenrod", 238, 221, 130}, {"grey50", 127, 127, 127}};
  for (const auto& row : rows) {
    XColor exact{}, shown{};
    EXPECT_TRUE(XLookupColor(display, DefaultColormap(display, 0), row.name, &exact, &shown)) << row.name;
    EXPECT_EQ(exact.red >> 8, row.red) << row.name;
    EXPECT_EQ(exact.green >> 8, row.green) << row.name;
    EXPECT_EQ(exact.blue >> 8, row.blue) << row.name;
  }
  XCloseDisplay(display);
}

}  // namespace
