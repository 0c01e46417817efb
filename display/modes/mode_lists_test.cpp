#include "display/modes/mode_lists.h"

#include <gtest/gtest.h>

#include "display/pieces.h"
#include "display/testing/board.h"
#include "platform/driver_host/monitor_modes.h"

namespace {

// A screen whose modes have not been determined yet.
class ModesBoard : public Board {
 public:
  explicit ModesBoard(std::vector<const char*> names) : names(std::move(names)) {
    this->names.push_back(nullptr);
    display.modes = this->names.data();
    modes = standardModes();
    monitor.Modes = linkModes(modes);
    screen.display = &display;
    screen.monitor = &monitor;
    screen.depth = 24;
    screen.bitsPerPixel = 32;
    screen.videoRam = 64 << 10;
    record.MinPllFreq = 12500;
    record.MaxPllFreq = 35000;
  }
  ~ModesBoard() {
    for (XMode* mode = record.CloneModes; mode;) {
      XMode* next = mode->next;
      freeMode(mode);
      mode = next;
    }
  }
  // A panel of 1024x768, as its BIOS describes it.
  void givePanel() {
    record.DisplayType = DISPLAY_PANEL;
    record.panelXres = 1024, record.panelYres = 768;
    record.HBlank = 320, record.HOverPlus = 24, record.HSyncWidth = 136;
    record.VBlank = 38, record.VOverPlus = 3, record.VSyncWidth = 6;
    record.DotClock = 65000;
  }
  std::string listed() const {
    std::string text;
    const XMode* mode = screen.modes;
    while (mode) {
      text += std::string(text.empty() ? "" : " ") + mode->name;
      mode = mode->next == screen.modes ? nullptr : mode->next;
    }
    return text;
  }
  void attach(const EdidDisplay& from) {
    source = from;
    auto* copy = static_cast<std::uint8_t*>(xf86NeverFail(128));
    std::copy(source.block.begin(), source.block.end(), copy);
    monitor.DDC = xf86InterpretEDID(0, copy);
  }

  std::vector<const char*> names;
  std::deque<XMode> modes;
  XMonitor monitor{};
  XDisplay display{};
  EdidDisplay source;
};

TEST(Modes, TvModesComeFromTheTable) {
  {
    ModesBoard unnamed({});
    EXPECT_EQ(MolenValidateTVModes(&unnamed.screen), 1);
    EXPECT_EQ(unnamed.listed(), "640x480");
    EXPECT_FALSE(unnamed.screen.modes->Flags & X_MODE_DOUBLE_SCAN);
  }
  ModesBoard board({"320x200", "720x576", "1600x1200", "large"});
  board.record.tv.tvStandard = PAL_M;
  EXPECT_EQ(MolenValidateTVModes(&board.screen), 2);
  EXPECT_EQ(board.listed(), "320x200 720x576");
  EXPECT_EQ(board.screen.modes->CrtcVDisplay, 400);
  EXPECT_TRUE(board.screen.modes->Flags & X_MODE_DOUBLE_SCAN);
  EXPECT_EQ(board.screen.modes->next->HTotal, 0);
  EXPECT_TRUE(board.logged("Mode name large is invalid\n"));
  EXPECT_TRUE(board.logged("Mode 1600x1200 is not a valid TV mode.\n"));
}

TEST(Modes, PanelScalesSmallerModes) {
  ModesBoard board({"1280x1024", "300x200", "800x600"});
  board.givePanel();
  EXPECT_EQ(MolenValidateDDCModes(&board.screen, board.display.modes, 0), 1);
  EXPECT_EQ(board.listed(), "800x600");
  const XMode& mode = *board.screen.modes;
  EXPECT_EQ(mode.HTotal, 1344);
  EXPECT_EQ(mode.VSyncEnd, 777);
  EXPECT_EQ(mode.Clock, 65000);
  EXPECT_EQ(mode.Flags, 1u << 31);
  EXPECT_TRUE(board.logged("Mode 1280x1024 is out of range.\nValid mode should be between 320x200-1024x768\n"));
  EXPECT_TRUE(board.logged("Mode 300x200 is out of range."));
}

TEST(Modes, PanelDefaultsToItsNativeMode) {
  ModesBoard unnamed({});
  unnamed.givePanel();
  EXPECT_EQ(MolenValidateDDCModes(&unnamed.screen, unnamed.display.modes, 0), 1);
  EXPECT_EQ(unnamed.listed(), "1024x768");
  EXPECT_EQ(unnamed.screen.displayWidth, 1024);
}

TEST(Modes, UsesTheModesOfTheDisplay) {
  const struct {
    const char* name;
    int kind;
    std::vector<const char*> wanted;
    int count;
    const char* listed;
  } cases[] = {
      {"all are known", DISPLAY_CRT, {"1280x1024", "640x480"}, 4, "1280x1024 1024x768 800x600 640x480"},
      {"a CRT lacks one", DISPLAY_CRT, {"1280x1024", "1152x864"}, 0, "1280x1024 1024x768 800x600 640x480"},
      {"a panel lacks one", DISPLAY_DIGITAL, {"800x600", "1152x864"}, 2, "800x600 640x480"},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    ModesBoard board(row.wanted);
    board.record.DisplayType = row.kind;
    board.attach(EdidDisplay(1280, 1024, row.kind == DISPLAY_DIGITAL));
    EXPECT_EQ(MolenValidateDDCModes(&board.screen, board.display.modes, 0), row.count);
    EXPECT_EQ(board.listed(), row.listed);
  }
}

TEST(Modes, KeepsTheFasterOfTwoModes) {
  ModesBoard board({});
  XMode *first = nullptr, *last = nullptr;
  const struct {
    ModeSize size;
    int clock, added;
  } cases[] = {
      {{800, 600}, 40, 1}, {{1024, 768}, 65, 1}, {{800, 600}, 50, 0}, {{640, 480}, 25, 1}, {{800, 600}, 45, 0}};
  for (const auto& row : cases) {
    XMode* mode = makeMode(row.size, 0);
    mode->Clock = row.clock;
    EXPECT_EQ(SortModes(mode, &first, &last), row.added);
  }
  std::string order;
  for (XMode *mode = first, *next; mode; mode = next) {
    order += std::string(mode->name) + "@" + std::to_string(mode->Clock) + " ";
    next = mode->next;
    freeMode(mode);
  }
  EXPECT_EQ(order, "1024x768@65 800x600@50 640x480@25 ");
}

TEST(Modes, RangesComeFromTheEstablishedTimings) {
  ModesBoard board({});
  board.attach(EdidDisplay(1024, 768, false));
  XEdid& edid = *board.monitor.DDC;
  MolenSetSyncRangeFromEdid(&board.screen, 1);
  EXPECT_EQ(board.monitor.nHsync, 1);
  EXPECT_EQ(board.monitor.hsync[0].hi, 82);
  EXPECT_EQ(board.monitor.hsync[0].lo, 30);
  for (XEdidSection& section : edid.sections) section.type = 0;
  edid.established[0] = 0x01;  // 800x600 at 60 Hz
  edid.established[1] = 0x02;  // 1024x768 at 75 Hz
  MolenSetSyncRangeFromEdid(&board.screen, 0);
  MolenSetSyncRangeFromEdid(&board.screen, 1);
  ASSERT_EQ(board.monitor.nVrefresh, 2);
  EXPECT_EQ(board.monitor.vrefresh[0].hi, 60);
  EXPECT_EQ(board.monitor.vrefresh[1].lo, 75);
  ASSERT_EQ(board.monitor.nHsync, 2);
  EXPECT_FLOAT_EQ(board.monitor.hsync[0].hi, 37.9f);
  EXPECT_EQ(board.monitor.hsync[1].hi, 60);
}

TEST(Modes, CloneHasRangesOfItsOwn) {
  ModesBoard board({"1024x768"});
  board.monitor.nHsync = 1;
  board.monitor.hsync[0] = {40, 30};
  board.options.setText(OPTION_MODE2, "1280x1024");
  board.options.setText(OPTION_HSYNC2, "30-90");
  board.options.setText(OPTION_VREFRESH2, "50-90");
  XMode* own = board.screen.modes = makeMode("own", 0);
  EXPECT_EQ(MolenValidateCloneModes(&board.screen), 1);
  ASSERT_TRUE(board.record.CloneModes);
  EXPECT_STREQ(board.record.CloneModes->name, "1280x1024");
  EXPECT_EQ(board.record.CloneModes->CrtcHDisplay, 1280);
  EXPECT_EQ(board.monitor.nVrefresh, 0);
  EXPECT_EQ(board.monitor.hsync[0].hi, 40);
  EXPECT_EQ(board.screen.modes, own);
}

}  // namespace
