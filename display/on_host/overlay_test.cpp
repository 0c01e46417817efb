#include "display/on_host/overlay_screen.h"

namespace {

int areaOf(const XRegion& region) {
  int area = 0;
  for (int i = 0; i < region.count; i++) {
    const XBox& box = region.boxes[i];
    area += (box.x2 - box.x1) * (box.y2 - box.y1);
  }
  return area;
}

// A normal window, and one in the planes over its upper left corner.
struct OverlayDriver : OverlayScreen {
  XWindow* picture = add(root, 24, {100, 100, 300, 200}, 0x3366CC);
  XWindow* planes = add(root, 8, {50, 50, 150, 150}, 5);

  std::uint32_t pixel(int x, int y) { return machine.picture(0).pixels[static_cast<std::size_t>(y * width + x)]; }
  int visibleToClients(const XWindow* window) {
    int area = 0;
    for (const XBox& box : clipsForClients(window)) area += (box.x2 - box.x1) * (box.y2 - box.y1);
    return area;
  }
};

TEST(Overlay, ReportsItsVisuals) {
  OverlayDriver driver;
  const std::vector<std::uint32_t>& words = driver.host->rootProperties["SERVER_OVERLAY_VISUALS"];
  ASSERT_EQ(words.size(), 8u);
  for (std::size_t i = 0; i < 8; i += 4) {
    EXPECT_EQ(words[i + 1], 1u);
    EXPECT_EQ(words[i + 2], static_cast<std::uint32_t>(driver.screen().colorKey));
  }
  EXPECT_TRUE(driver.machine.read(0x420) >> 30 & 1);
  EXPECT_EQ(driver.machine.read(0x404), 767u << 16 | 1023);
}

TEST(Overlay, PlanesDoNotClipWindowsBelow) {
  OverlayDriver driver;
  EXPECT_EQ(areaOf(driver.picture->clipList), 200 * 100 - 50 * 50);
  EXPECT_EQ(driver.visibleToClients(driver.picture), 200 * 100);
  EXPECT_EQ(driver.visibleToClients(driver.planes), 100 * 100);
  EXPECT_EQ(driver.pixel(120, 120), 0x3366CCu);
  EXPECT_EQ(driver.inPlanes(120, 120), 5);
  EXPECT_EQ(driver.inPlanes(200, 150), driver.screen().colorKey);
  driver.host->unmapWindow(driver.planes);
  EXPECT_EQ(areaOf(driver.picture->clipList), 200 * 100);
  EXPECT_EQ(driver.inPlanes(120, 120), driver.screen().colorKey);
}

TEST(Overlay, WindowsMoveInTheirOwnLayer) {
  OverlayDriver driver;
  driver.running().MoveWindow(driver.planes, 60, 60, driver.planes->nextSibling, X_VT_MOVE);
  EXPECT_EQ(driver.planes->x, 60);
  EXPECT_EQ(driver.inPlanes(155, 155), 5);
  EXPECT_EQ(driver.pixel(155, 155), 0x3366CCu);
  driver.running().MoveWindow(driver.picture, 400, 300, driver.picture->nextSibling, X_VT_MOVE);
  EXPECT_EQ(driver.pixel(450, 350), 0x3366CCu);
  EXPECT_EQ(driver.pixel(120, 120), 0x101010u);
  EXPECT_EQ(driver.visibleToClients(driver.picture), 200 * 100);
  driver.running().ResizeWindow(driver.picture, 400, 300, 250, 100, driver.picture->nextSibling);
  EXPECT_EQ(driver.visibleToClients(driver.picture), 250 * 100);
  EXPECT_EQ(driver.pixel(640, 350), 0x3366CCu);
}

TEST(Overlay, DepthSelectsTheBuffer) {
  OverlayDriver driver;
  static const XPixmap* target;
  static constexpr XGCOps drawing = {.PolyFillRect = [](XDrawable*, XGC* gc, int, XBox* box) {
    target = gc->screen->pixmap;
    auto* line = static_cast<std::uint8_t*>(target->data) + box->y1 * target->pitch;
    if (target->bitsPerPixel == 8)
      line[box->x1] = 9;
    else
      reinterpret_cast<std::uint32_t*>(line)[box->x1] = 0xABCDEF;
  }};
  static constexpr XGCFuncs functions = {.DestroyGC = [](XGC*) {}};
  XColormap map = {.screen = &driver.running()};
  for (int i = 0; i < driver.running().visualCount; i++)
    if (driver.running().visuals[i].visualClass == X_PSEUDO_COLOR) map.visual = &driver.running().visuals[i];
  std::vector<XColorCell> cells(256);
  map.red = cells.data();
  ASSERT_TRUE(driver.running().CreateColormap(&map));
  EXPECT_EQ(cells[static_cast<std::size_t>(driver.screen().colorKey)].references, -1);
  XColorItem red = {.pixel = 9, .red = 0xFFFF, .green = 0, .blue = 0, .flags = 7};
  driver.running().StoreColors(&map, 1, &red);
  driver.add(driver.root, 8, {400, 400, 450, 450}, 9);
  driver.running().BlockHandler(0, nullptr, nullptr, nullptr);
  EXPECT_EQ(driver.shown(420, 420), 0xF800);  // only its background

  for (const int depth : {8, 24}) {
    XGC gc = {.screen = &driver.running(), .depth = depth, .funcs = &functions, .ops = &drawing};
    ASSERT_TRUE(driver.running().CreateGC(&gc));
    XDrawable drawable = {.window = depth == 8 ? driver.planes : driver.picture};
    XBox box = {130, 130, 131, 131};
    gc.ops->PolyFillRect(&drawable, &gc, 1, &box);
    gc.funcs->DestroyGC(&gc);
  }
  EXPECT_EQ(driver.inPlanes(130, 130), 9);
  EXPECT_EQ(driver.pixel(130, 130), 0xABCDEFu);

  // Patterns too, wherever the server drew last.
  for (XWindow* window : {driver.planes, driver.picture, driver.planes}) {
    window->background = X_BACKGROUND_PIXMAP;
    window->backgroundPixel = window == driver.planes ? 7 : 0x778899;
    XBox box = {140, 140, 142, 141};
    XRegion region = {1, &box};
    driver.running().PaintWindowBackground(window, &region, 0);
  }
  EXPECT_EQ(driver.inPlanes(141, 140), 7);
  EXPECT_EQ(driver.pixel(141, 140), 0x778899u);
  driver.running().BlockHandler(0, nullptr, nullptr, nullptr);
  EXPECT_EQ(driver.shown(130, 130), 0xF800);
  EXPECT_EQ(driver.shown(500, 500), 0xF81F);  // transparent
  driver.running().DestroyColormap(&map);
}

}  // namespace
