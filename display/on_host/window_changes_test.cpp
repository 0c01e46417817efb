// Random changes of windows on a screen with overlay planes. After each change the frame buffer, the planes and the
// clients' clips must be the same as after repainting all windows. WINDOW_CHANGES=200 tests that many screens instead
// of a few; FIRST_SEED=9 starts with another seed.
#include <algorithm>
#include <cstdlib>
#include <random>

#include "display/on_host/overlay_screen.h"

namespace {

bool isInPlanes(const XWindow* window) { return window->parent && window->depth == 8; }

class ChangingScreen : public OverlayScreen {
 public:
  explicit ChangingScreen(unsigned seed) : OverlayScreen("640x480"), dice(seed) {}

  // Makes a random change and returns its description; empty: no change.
  std::string change() {
    const int kind = pick(8);
    if (kind <= 1) return windows.size() < 12 ? create() : "";
    if (windows.size() < 2) return "";
    XWindow* window = windows[1 + static_cast<std::size_t>(pick(static_cast<int>(windows.size()) - 1))];
    const std::string name = "window " + std::to_string(window->id);
    switch (kind) {
      case 2:
      case 3: {
        const int x = pick(300), y = pick(300);
        running().MoveWindow(window, x, y, window->nextSibling, X_VT_MOVE);
        return name + " moves to " + pair(x, y);
      }
      case 4: {
        const int w = 20 + pick(300), h = 20 + pick(300);
        window->bitGravity = pick(11);
        running().ResizeWindow(window, window->originX, window->originY, w, h, window->nextSibling);
        return name + " with gravity " + std::to_string(window->bitGravity) + " gets the size " + pair(w, h);
      }
      case 5:
        window->mapped ? host->unmapWindow(window) : host->mapWindow(window);
        return name + (window->mapped ? " is mapped" : " is unmapped");
      case 6:
        if (window->parent->firstChild == window) return "";
        host->restackWindow(window, window->parent->firstChild);
        return name + " is raised";
    }
    return "";
  }

  // Returns a description of the first error; empty: none.
  std::string check() {
    paintAll();
    const auto screenPixels = machine.picture(0).pixels;
    std::vector<int> clipped(pixels());
    for (const XWindow* window : windows) {
      if (isInPlanes(window)) continue;
      for (const XBox& box : clipsForClients(window))
        for (int y = box.y1; y < box.y2; y++)
          for (int x = box.x1; x < box.x2; x++) clipped[at(x, y)] = static_cast<int>(window->id);
    }
    for (int y = 0; y < height; y++)
      for (int x = 0; x < width; x++) {
        const XWindow &below = *windows[static_cast<std::size_t>(under[at(x, y)] - 1)],
                      &top = *windows[static_cast<std::size_t>(above[at(x, y)] - 1)];
        const int planes = isInPlanes(&top) ? static_cast<int>(top.backgroundPixel) : screen().colorKey;
        const char* wrong = screenPixels[at(x, y)] != below.backgroundPixel ? "the picture"
                            : inPlanes(x, y) != planes                      ? "the planes"
                            : clipped[at(x, y)] != under[at(x, y)]          ? "the clients' clips"
                                                                            : nullptr;
        if (wrong) return wrong + (" at " + pair(x, y)) + ", where window " + std::to_string(top.id) + " is on top";
      }
    return "";
  }

 private:
  int pick(int end) { return static_cast<int>(dice() % static_cast<unsigned>(end)); }
  static std::string pair(int a, int b) { return std::to_string(a) + "," + std::to_string(b); }
  std::size_t pixels() const { return static_cast<std::size_t>(width * height); }
  std::size_t at(int x, int y) const { return static_cast<std::size_t>(y * width + x); }

  std::string create() {
    XWindow* parent = windows[static_cast<std::size_t>(pick(static_cast<int>(windows.size())))];
    const int x = parent->x + pick(std::max(1, parent->width)), y = parent->y + pick(std::max(1, parent->height));
    const int w = 20 + pick(300), h = 20 + pick(300), depth = pick(3) ? 24 : 8;
    const auto number = static_cast<std::uint32_t>(windows.size() + 1);
    const auto edge = [](int value) { return static_cast<std::int16_t>(value); };
    add(parent, depth, {edge(x), edge(y), edge(x + w), edge(y + h)}, depth == 8 ? number : 0x010203 * number);
    windows.back()->winGravity = pick(11);
    return "window " + std::to_string(number) + " of depth " + std::to_string(depth) + " comes in " +
           std::to_string(parent->id) + " at " + pair(x, y) + " with the size " + pair(w, h);
  }

  // Determines the topmost window at every pixel, with the planes' windows and without them.
  void paintAll() {
    under.assign(pixels(), 0);
    above.assign(pixels(), 0);
    paint(root, {0, 0, static_cast<std::int16_t>(width), static_cast<std::int16_t>(height)});
  }
  void paint(const XWindow* window, XBox in) {
    if (!window->viewable) return;
    const int x1 = std::max<int>(window->x, in.x1), x2 = std::min<int>(window->x + window->width, in.x2);
    const int y1 = std::max<int>(window->y, in.y1), y2 = std::min<int>(window->y + window->height, in.y2);
    if (x1 >= x2 || y1 >= y2) return;
    for (int y = y1; y < y2; y++) {
      std::fill(&above[at(x1, y)], &above[at(x1, y)] + (x2 - x1), window->id);
      if (!isInPlanes(window)) std::fill(&under[at(x1, y)], &under[at(x1, y)] + (x2 - x1), window->id);
    }
    for (const XWindow* child = window->lastChild; child; child = child->previousSibling)
      paint(child, {static_cast<std::int16_t>(x1), static_cast<std::int16_t>(y1), static_cast<std::int16_t>(x2),
                    static_cast<std::int16_t>(y2)});
  }

  std::mt19937 dice;
  std::vector<int> under, above;
};

unsigned numberFrom(const char* name, unsigned usual) {
  const char* text = std::getenv(name);
  return text ? static_cast<unsigned>(std::atoi(text)) : usual;
}

TEST(WindowChanges, MatchAFullRepaint) {
  const unsigned first = numberFrom("FIRST_SEED", 0), count = numberFrom("WINDOW_CHANGES", 4);
  for (unsigned seed = first; seed < first + count; seed++) {
    ChangingScreen screen(seed);
    std::string story;
    for (int step = 0; step < 40; step++) {
      const std::string done = screen.change();
      if (done.empty()) continue;
      story += done + "\n";
      const std::string wrong = screen.check();
      ASSERT_EQ(wrong, "") << "with seed " << seed << " after\n" << story;
    }
  }
}

}  // namespace
