#include <gtest/gtest.h>

#include "display/pieces.h"
#include "display/testing/board.h"

namespace {

TEST(AgpBridge, CalibrationRunsOnOneBridgeOnly) {
  constexpr std::uint32_t drifting = 0x25528086, calibrates = 1 << 9;
  const struct {
    const char* name;
    std::uint32_t bridge, version;
    int mask, withoutFix, state;
    std::uint32_t control;
  } cases[] = {{"drifts", drifting, 0x00300002, 0, 0, 1, calibrates},
               {"fix is off", drifting, 0x00300002, 0, 1, 0, 0},
               {"another bridge", 0x25618086, 0x00300002, 0, 0, 0, 0},
               {"version 2", drifting, 0x00200002, 0, 0, 0, 0},
               {"masked", drifting, 0x00300002, 2, 0, 0, 0}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    Board board;
    board.setConfig(Machine::vga, 0, row.bridge);
    board.setConfig(Machine::north, 0x58, row.version);
    board.setConfig(Machine::north, 0x60, 0x100);
    board.entity.AGPv3Mask = row.mask;
    board.record.AGP8XDisableFix = row.withoutFix;
    MolenCalibrateAGPLevels(&board.screen);
    EXPECT_EQ(board.record.AGPCalibrationState, row.state);
    EXPECT_EQ(board.getConfig(Machine::vga, 0x70), row.control);
    MolenCalibrateAGPLevels(&board.screen);
    EXPECT_EQ(board.getConfig(Machine::vga, 0x70), row.control);
    EXPECT_EQ(board.microseconds, row.state ? 5000u : 0u);
  }
}

}  // namespace
