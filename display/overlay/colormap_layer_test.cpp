#include "display/overlay/colormap_layer.h"

#include <gtest/gtest.h>

#include "display/pieces.h"
#include "display/testing/board.h"
#include "platform/driver_host/colormaps.h"

namespace {

struct Load {
  int depth, count;
  XColor last;
};
std::vector<Load> loads;
void noteLoad(XScreen*, int count, int* indices, XColor* colours, XVisual* visual) {
  loads.push_back({visual->depth, count, colours[indices[count - 1]]});
}
int enterTerminal(int, int) { return 1; }
int closeScreen(int, XServerScreen*) { return 1; }

class LayerBoard : public Board {
 public:
  LayerBoard() {
    loads.clear();
    std::fill_n(monitor.gamma, 3, 1.0F);
    screen.monitor = &monitor;
    screen.driverName = "mirvo";
    screen.EnterVT = enterTerminal;
    screen.vtSema = 1;
    screen.running = &running;
    running.driver = &screen;
    running.CloseScreen = closeScreen;
    startColormaps(running);
    running.visuals = visuals;
    running.visualCount = 2;
    xf86CreateDefaultColormap(&running);
    EXPECT_TRUE(TARNEX_OverlayHandleColormaps(&running, 256, 8, noteLoad, 3));
    overlayCells.resize(256);
    overlay = {.screen = &running, .visual = &visuals[1], .red = overlayCells.data()};
    EXPECT_TRUE(running.CreateColormap(&overlay));
  }
  ~LayerBoard() {
    running.DestroyColormap(&overlay);
    running.CloseScreen(0, &running);
  }
  XMonitor monitor{};
  XServerScreen& running = host.running();
  XVisual visuals[2] = {{.visualClass = X_TRUE_COLOR,
                         .depth = 24,
                         .colormapEntries = 256,
                         .redMask = 0xFF0000,
                         .greenMask = 0xFF00,
                         .blueMask = 0xFF,
                         .redOffset = 16,
                         .greenOffset = 8,
                         .blueOffset = 0},
                        {.visualClass = X_PSEUDO_COLOR, .depth = 8, .colormapEntries = 256}};
  std::vector<XColorCell> overlayCells;
  XColormap overlay{};
};

TEST(ColormapLayer, AppliesTheMonitorsGamma) {
  LayerBoard board;
  ASSERT_EQ(loads.size(), 1u);
  EXPECT_EQ(loads[0].count, 256);
  EXPECT_EQ(loads[0].last.red, 255);
  board.running.InstallColormap(&board.overlay);
  XColorItem item = {.pixel = 7, .red = 0x8000, .green = 0x8000, .blue = 0x8000, .flags = 7};
  board.running.StoreColors(&board.overlay, 1, &item);
  EXPECT_EQ(loads.back().last.red, 128);
  EXPECT_EQ(board.screen.ChangeGamma(0, {12, 1, 1}), 2);
  EXPECT_EQ(board.monitor.gamma[0], 1.0F);
  EXPECT_EQ(board.screen.ChangeGamma(0, {2, 1, 1}), 0);
  board.running.StoreColors(&board.overlay, 1, &item);
  EXPECT_EQ(loads.back().last.red, 181);
  EXPECT_EQ(loads.back().last.green, 128);
  EXPECT_EQ(CMapChangeGamma(3, {1, 1, 1}), 17);
}

TEST(ColormapLayer, EnteringTheTerminalRestoresBothColormaps) {
  LayerBoard board;
  board.running.InstallColormap(&board.overlay);
  board.screen.vtSema = 0;
  const std::size_t before = loads.size();
  board.screen.ChangeGamma(0, {2, 2, 2});
  EXPECT_EQ(loads.size(), before);
  board.screen.vtSema = 1;
  ASSERT_TRUE(board.screen.EnterVT(0, 0));
  ASSERT_EQ(loads.size(), before + 2);
  EXPECT_EQ(loads[before].depth, 8);
  EXPECT_EQ(loads[before + 1].depth, 24);
}

}  // namespace
