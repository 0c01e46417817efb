// The server with the display driver of an integrated chip: accelerated drawing, the pointer on the display, and
// switching to the console and back.
#include <sys/stat.h>

#include <random>

#include "platform/machine/machine.h"
#include "platform/xserver/test_picture.h"
#include "platform/xserver/test_server.h"

namespace {

constexpr int width = 304, height = 200;
constexpr unsigned long allPlanes = 0xFFFFFF;

struct Screen {
  explicit Screen(const std::string& name) : display(XOpenDisplay(name.c_str())) {
    XSetWindowAttributes attributes{};
    attributes.background_pixel = 0x204060;
    window = XCreateWindow(display, DefaultRootWindow(display), 20, 10, 250, 180, 0, CopyFromParent, InputOutput,
                           CopyFromParent, CWBackPixel, &attributes);
    XMapWindow(display, window);
    gc = XCreateGC(display, window, 0, nullptr);
    XSync(display, False);
  }
  ~Screen() {
    XFreeGC(display, gc);
    XCloseDisplay(display);
  }
  std::vector<uint32_t> pixels() const {
    XImage* image = XGetImage(display, DefaultRootWindow(display), 0, 0, width, height, allPlanes, ZPixmap);
    std::vector<uint32_t> all;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) all.push_back(uint32_t(XGetPixel(image, x, y)));
    XDestroyImage(image);
    return all;
  }
  Display* display;
  Window window;
  GC gc;
};

struct CardScreen {
  explicit CardScreen(std::vector<std::string> scripts = {}, std::vector<std::string> driverOptions = {})
      : board({.card = "0x5A41",
               .driverOptions = driverOptions,
               .screenSize = std::to_string(width) + "x" + std::to_string(height),
               .scripts = scripts}),
        screen(board.display()) {}
  TestPicture picture() {
    const std::string file = board.folder() + "/shown.png";
    board.savePicture(file);
    return TestPicture(file);
  }
  machine::Machine board;
  Screen screen;
};

// Switches to the console and back with script commands. Each switch changes the visibility of the window, which go()
// waits for.
class Terminal {
 public:
  Terminal() {
    EXPECT_TRUE(mkdtemp(folder));
    EXPECT_EQ(mkfifo(pipe().c_str(), 0600), 0);
  }
  ~Terminal() { std::filesystem::remove_all(folder); }
  std::string pipe() const { return std::string(folder) + "/commands"; }
  void go(const Screen& screen, const char* where) {
    XSelectInput(screen.display, screen.window, VisibilityChangeMask);
    XSync(screen.display, True);
    std::ofstream(pipe()) << where << std::endl;
    XEvent event;
    XNextEvent(screen.display, &event);
    XSelectInput(screen.display, screen.window, 0);
  }

 private:
  char folder[30] = "/tmp/mirvo-test-XXXXXX";
};

// Random dashes, stipples and tiles. The card can draw some of them.
void chooseStyle(const Screen& to, std::mt19937& dice) {
  const auto pick = [&](int end) { return int(dice() % unsigned(end)); };
  const std::string dashes[] = {"\4\4", "\2\6", "\1", "\20\20", "\3\5\2\6", "\5\2"};
  const std::string& list = dashes[pick(6)];
  const int offset = pick(40), sides[] = {8, 4, 16, 5};
  XSetDashes(to.display, to.gc, offset, list.data(), int(list.size()));
  const auto width = unsigned(sides[pick(4)]), height = unsigned(sides[pick(4)]);
  char bits[32];
  for (char& byte : bits) byte = char(dice());
  if (width == 16)
    for (int i = 0; i < 32; i += 2) bits[i + 1] = bits[i];
  const Pixmap stipple = XCreateBitmapFromData(to.display, to.window, bits, width, height);
  const Pixmap tile = XCreatePixmapFromBitmapData(to.display, to.window, bits, width, height, dice() & allPlanes,
                                                  dice() & allPlanes, 24);
  XSetStipple(to.display, to.gc, stipple);
  XSetTile(to.display, to.gc, tile);
  XFreePixmap(to.display, stipple);
  XFreePixmap(to.display, tile);
  XSetTSOrigin(to.display, to.gc, pick(20) - 10, pick(20) - 10);
  constexpr int styles[] = {FillSolid, FillTiled, FillStippled, FillOpaqueStippled};
  XSetFillStyle(to.display, to.gc, styles[pick(4)]);
}

void drawAnything(const Screen& to, std::mt19937& dice) {
  const auto pick = [&](int end) { return int(dice() % unsigned(end)); };
  chooseStyle(to, dice);
  XSetFunction(to.display, to.gc, pick(2) ? GXcopy : pick(16));
  XSetForeground(to.display, to.gc, dice() & allPlanes);
  XSetPlaneMask(to.display, to.gc, pick(3) ? AllPlanes : dice() & allPlanes);
  XSetBackground(to.display, to.gc, dice() & allPlanes);
  const int lineWidth = std::max(pick(8) - 4, 0);
  XSetLineAttributes(to.display, to.gc, unsigned(lineWidth), pick(3), pick(2), JoinMiter);  // all styles, two caps
  const int x = pick(240) - 10, y = pick(170) - 10;
  const auto across = unsigned(1 + pick(90)), down = unsigned(1 + pick(60));
  switch (pick(5)) {
    case 0:
      XFillRectangle(to.display, to.window, to.gc, x, y, across, down);
      break;
    case 1:  // overlapping, in every direction
      XCopyArea(to.display, to.window, to.window, to.gc, x, y, across, down, x + pick(41) - 20, y + pick(41) - 20);
      break;
    case 2: {
      XPoint points[4];
      for (XPoint& point : points) point = {short(x + pick(160) - 40), short(y + pick(120) - 40)};
      if (pick(3) == 0) points[1].x = points[0].x, points[2].y = points[1].y;
      XDrawLines(to.display, to.window, to.gc, points, 2 + pick(3), CoordModeOrigin);
      break;
    }
    case 3:
      XFillArc(to.display, to.window, to.gc, x, y, across, down, 0, 64 * pick(360));
      break;
    case 4:
      XMoveWindow(to.display, to.window, pick(60), pick(30));
      break;
  }
}

TEST(OnDisplayDriver, AcceleratedDrawingMatchesSoftware) {
  CardScreen card;
  TestServer memory({"--no-device", "--size", "304x200"});
  Screen other(memory.display);
  for (unsigned seed = 0; seed < 400; ++seed) {
    std::mt19937 dice(seed), sameDice(seed);
    drawAnything(card.screen, dice);
    drawAnything(other, sameDice);
    ASSERT_EQ(card.screen.pixels(), other.pixels()) << "after drawing " << seed;
  }
}

// Random changes of nested windows. Some windows are in overlay planes.
class Windows {
 public:
  Windows(const Screen& on, bool planes) : on(on), all{DefaultRootWindow(on.display)}, parents{0} {
    XVisualInfo wanted{};
    wanted.depth = 8;
    int count = 0;
    XVisualInfo* visual = planes ? XGetVisualInfo(on.display, VisualDepthMask, &wanted, &count) : nullptr;
    if (!visual) return;
    above = visual->visual;
    colors = XCreateColormap(on.display, on.window, above, AllocNone);
    XFree(visual);
  }
  void change(std::mt19937& dice) {
    const auto pick = [&](int end) { return int(dice() % unsigned(end)); };
    const size_t which = size_t(pick(int(all.size()))), into = size_t(pick(int(all.size())));
    const int kind = pick(10), x = pick(200) - 20, y = pick(140) - 20, gravity = pick(11);
    const auto across = unsigned(1 + pick(150)), down = unsigned(1 + pick(120)), edge = unsigned(pick(3) ? 0 : pick(9));
    XSetWindowAttributes attributes{};
    attributes.background_pixel = dice() & allPlanes;
    attributes.border_pixel = dice() & allPlanes;
    attributes.bit_gravity = gravity;
    attributes.win_gravity = pick(11);
    const unsigned long mask = CWBackPixel | CWBorderPixel | CWBitGravity | CWWinGravity;
    const bool inPlanes = pick(4) == 0, up = pick(2);
    if (which == 0 || kind < 2) {
      if (all.size() > 12) return;
      Window made = None;
      if (!inPlanes && !isAbove(all[into])) {
        made = XCreateWindow(on.display, all[into], x, y, across, down, edge, 24, InputOutput, CopyFromParent, mask,
                             &attributes);
      } else {  // in overlay planes, which only one of the servers has
        attributes.colormap = colors;
        if (above)
          made = XCreateWindow(on.display, all[0], x, y, across, down, edge, 8, InputOutput, above, mask | CWColormap,
                               &attributes);
        planes.push_back(all.size());
      }
      all.push_back(made);
      parents.push_back(inPlanes || isAbove(all[into]) ? 0 : into);
      if (made) XMapWindow(on.display, made);
      return;
    }
    const Window window = all[which];
    if (!window) return;
    if (kind < 4) XMoveWindow(on.display, window, x, y);
    if (kind == 4) XMoveResizeWindow(on.display, window, x, y, across, down);
    if (kind == 5) XResizeWindow(on.display, window, across, down);
    if (kind == 6) up ? XRaiseWindow(on.display, window) : XLowerWindow(on.display, window);
    if (kind == 7) up ? XMapWindow(on.display, window) : XUnmapWindow(on.display, window);
    if (kind == 8) XSetWindowBorderWidth(on.display, window, edge);
    if (kind == 9 && !isAbove(window) && !isAbove(all[into]) && !contains(which, into)) {
      XReparentWindow(on.display, window, all[into], x, y);
      parents[which] = into;
    }
  }

 private:
  bool isAbove(Window window) const {
    return !window || std::any_of(planes.begin(), planes.end(), [&](size_t i) { return all[i] == window; });
  }
  bool contains(size_t outer, size_t inner) const {
    while (inner != outer && inner != 0) inner = parents[inner];
    return inner == outer;
  }
  const Screen& on;
  Visual* above = nullptr;
  Colormap colors = 0;
  std::vector<Window> all;  // None: in overlay planes, which this server lacks
  std::vector<size_t> planes, parents;
};

TEST(OnDisplayDriver, WindowsWithOverlayPlanesMatchSoftware) {
  Terminal terminal;
  CardScreen card({terminal.pipe()}, {"PseudoColorVisuals=on"});
  TestServer memory({"--no-device", "--size", "304x200"});
  for (unsigned seed = 0; seed < 12; ++seed) {
    const Screen ours(card.board.display()), other(memory.display);
    Windows here(ours, true), there(other, false);
    std::mt19937 dice(seed), sameDice(seed);
    for (int step = 0; step < 40; ++step) {
      if (step == 20)
        for (const char* where : {"console", "desktop"}) terminal.go(ours, where);
      here.change(dice);
      there.change(sameDice);
      ASSERT_EQ(ours.pixels(), other.pixels()) << "with seed " << seed << " after change " << step;
    }
  }
}

TEST(OnDisplayDriver, PointerIsShownOverTheWindow) {
  CardScreen card;
  const Screen& screen = card.screen;
  const char bits[8] = {-1, -1, -1, -1, -1, -1, -1, -1};
  const Pixmap image = XCreateBitmapFromData(screen.display, screen.window, bits, 8, 8);
  XColor red{}, black{};
  red.red = 0xFFFF;
  const Cursor cursor = XCreatePixmapCursor(screen.display, image, image, &red, &black, 4, 4);
  constexpr int x = 64, y = 64;  // initial position of the pointer
  const auto shown = [&] {
    XSync(screen.display, False);
    return card.picture();
  };
  EXPECT_EQ(shown().pixel(x, y), 0x204060u);
  XDefineCursor(screen.display, screen.window, cursor);
  const TestPicture with = shown();
  EXPECT_EQ(with.pixel(x - 4, y - 4), 0xFF0000u);
  EXPECT_EQ(with.pixel(x + 3, y + 3), 0xFF0000u);
  EXPECT_EQ(with.pixel(x + 4, y), 0x204060u);
  EXPECT_EQ(screen.pixels()[y * width + x], 0x204060u);  // the window's contents are unchanged
  XUndefineCursor(screen.display, screen.window);
  EXPECT_EQ(shown().pixel(x, y), 0x204060u);
}

class Console : public testing::TestWithParam<std::vector<std::string>> {};
INSTANTIATE_TEST_SUITE_P(, Console,
                         testing::Values(std::vector<std::string>{},
                                         std::vector<std::string>{"PseudoColorVisuals=on"}));

TEST_P(Console, SwitchingBackRestoresScreenAndGamma) {
  Terminal terminal;
  CardScreen card({terminal.pipe()}, GetParam());
  const Screen& screen = card.screen;
  const auto setGamma = [&](const char* value) {
    ASSERT_EQ(card.board.run({"/bin/sh", "-c", std::string("xgamma -quiet -gamma ") + value}), 0);
  };
  setGamma("2");
  terminal.go(screen, "console");
  setGamma("1");
  EXPECT_NE(card.picture().pixel(100, 100), 0x204060u);
  XFillRectangle(screen.display, screen.window, screen.gc, 0, 0, 50, 50);  // not drawn
  XSync(screen.display, False);
  terminal.go(screen, "desktop");
  EXPECT_EQ(card.picture().pixel(100, 100), 0x204060u);
  EXPECT_EQ(card.picture().pixel(25, 15), 0x204060u);
}

}  // namespace
