#include <gtest/gtest.h>

#include <algorithm>

#include "display/dolm/zyr.h"
#include "display/testing/board.h"

namespace {

// Repeats the setup of an initialised board after one change.
template <class Change>
void setUpAgain(Board& board, Change change) {
  ASSERT_TRUE(board.bringUp());
  change(board.dolm());
  board.writes.clear();
  EXPECT_EQ(DOLM_ASICSetup(&board.dolm()), 0u);
}
bool wrote(const Board& board, std::uint32_t reg) { return std::ranges::count(board.writes, reg) != 0; }

TEST(SetUp, ExpressChipHasNoAgpRegisters) {
  Board board({.deviceId = 0x5B60, .quarz = true});
  setUpAgain(board, [](DolmContext&) {});
  for (const std::uint32_t reg : {0xE0, 0x118, 0x168, 0x174, 0xA94, 0xA98, 0xAA0})
    EXPECT_FALSE(wrote(board, reg)) << reg;
}

TEST(SetUp, TransformUnitCanBeDisabled) {
  for (const int id : {0x4E44, 0x4964}) {
    Board board({.deviceId = static_cast<std::uint16_t>(id)});
    setUpAgain(board, [](DolmContext&) {});
    EXPECT_EQ(board.read(0x2140) & 0x100, 0u);
    setUpAgain(board, [](DolmContext& context) { context.disabled |= DISABLE_TCL; });
    EXPECT_EQ(board.read(0x2140) & 0x100, 0x100u);
  }
}

TEST(SetUp, DetectsThePipesOfFerron) {
  Board board({.deviceId = 0x4A48});
  ASSERT_EQ(board.read(0x402C) >> 12 & 3, 3u);
  setUpAgain(board, [](DolmContext& context) { DolmSetCaps(&context.asic, CAP_ALT_TILING); });
  EXPECT_EQ(board.read(0x42C8), 15u);
  EXPECT_EQ(board.read(0x4018), 0x81001Fu);
}

TEST(SetUp, HostQuirksChangeTheBusRegister) {
  const struct {
    std::uint32_t quirk;
    int capability;
    std::uint32_t bus, idleClocks;
  } cases[] = {{0, 0, 0x73FFFFFF, 32}, {0, 121, 0xFFFF3F7F, 0},  {1, 0, 0x0BFFFFFF, 32},
               {2, 0, 0xF7FFFFFF, 32}, {1, 121, 0x1FFFBF7F, 32}, {2, 121, 0xFFFF7FFF, 32}};
  for (const auto& row : cases) {
    SCOPED_TRACE(&row - cases);
    Board board({.deviceId = 0x4964});
    setUpAgain(board, [&](DolmContext& context) {
      DolmSetCaps(&context.asic, row.capability);
      context.quirk = row.quirk;
      context.agpMajor = 2;
      board.write(0x34, 0xFFFFFFFF);
    });
    EXPECT_EQ(board.read(0x34), row.bus);
    EXPECT_EQ(board.read(0x174) & 0xFF, row.idleClocks);
  }
}

TEST(SetUp, RestoresHalfSpeed) {
  Board board({.deviceId = 0x4964});
  setUpAgain(board, [&](DolmContext& context) {
    DolmSetCaps(&context.asic, CAP_PLL_35);
    board.pll(0x35) = 0x10000, board.pll(0x34) = 0x8000000;
    TurnOff_HalfSpeed(&context);
    EXPECT_EQ(board.pll(0x35), 0u);
    EXPECT_EQ(board.pll(0x34), 0u);
  });
  EXPECT_EQ(board.pll(0x35), 0x10000u);
  EXPECT_EQ(board.pll(0x34), 0x8000000u);
  EXPECT_FALSE(board.dolm().state & STATE_HALF_SPEED_OFF);
}

TEST(SetUp, WaitsOnlyOnceForAHungEngine) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  board.stuck = true;
  EXPECT_EQ(DOLM_ASICSetup(&board.dolm()), 1u);
  EXPECT_TRUE(board.dolm().flags & FLAG_NO_STATUS);
  const std::uint64_t before = board.accesses;
  EXPECT_EQ(DOLM_ASICSetup(&board.dolm()), 0u);
  EXPECT_EQ(board.read(0x4018), 0x10017u);
  EXPECT_LT(board.accesses - before, 1000u);
}

TEST(SetUp, FastAgpIsCalibratedOnce) {
  const struct {
    std::uint32_t before, after;
  } cases[] = {{0x1F, 0x95190A19}, {0x100, 0x100}, {0x11F, 0x95190A19}, {0, 0x95190A19}};
  for (const auto& row : cases) {
    Board board;
    setUpAgain(board, [&](DolmContext& context) {
      DolmSetCaps(&context.asic, CAP_AGP_CALIBRATION);
      board.write(0x168, row.before);
    });
    EXPECT_EQ(board.read(0x168), row.after);
  }
}

TEST(BridgeChip, HasTheAgpRegisters) {
  Board board({.deviceId = 0x4A48});
  board.bridgeChip = true;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  for (const int capability : {CAP_BRIDGE, CAP_AGP, CAP_AGP_TRAIT_136, CAP_AGP_PADS})
    EXPECT_TRUE(DolmCapsEnabled(&context.asic, capability)) << capability;
  EXPECT_FALSE(DolmCapsEnabled(&context.asic, CAP_CONFIG_RESET));
  context.agpMajor = 2;
  EXPECT_EQ(DOLM_ASICSetup(&context), 0u);
  EXPECT_EQ(ZOX_Read_AGP(&context, 0xA94 / 4), 0x300u);
  board.write(0xA0, 0x30);
  EXPECT_EQ(board.read(0xA4) & 0xFFFF0000, 0x51330000u);
  ZOX_Write_AGP(&context, 0x174 / 4, 0x12);
  EXPECT_EQ(board.read(0xA0), 0x174u);
  EXPECT_EQ(board.read(0xA4), 0x12u);
}

}  // namespace
