#include "display/dolm/zyrpower.h"

#include <gtest/gtest.h>

#include "display/testing/board.h"

namespace {

std::vector<std::uint32_t> stateOf(Board& board) {
  std::vector<std::uint32_t> state;
  for (const std::uint32_t reg : {0x10, 0x2C, 0x43C, 0xD00, 0x15E0, 0x15F4, 0x770, 0x774, 0x148, 0x23C, 0xF8, 0x2A4})
    state.push_back(board.read(reg));
  for (const std::uint32_t reg : {0x01, 0x08, 0x0A, 0x0D, 0x12, 0x14, 0x15, 0x1F, 0x2D, 0x35})
    state.push_back(board.pll(reg));
  return state;
}

TEST(Power, DeepSleepPreservesRegisters) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  for (std::uint32_t i = 0; i < 6; i++) board.write(0x15E0 + 4 * i, 0x100 + i);
  board.write(0xD00, 0x1077);
  board.write(0x10, 0x77);
  board.write(0x770, 15);
  board.pll(0x1F) = 0x44000;
  const auto before = stateOf(board);
  Dolm_Powerdown(&context, DOLM_D1);
  Dolm_Powerdown(&context, DOLM_DEEPEST);
  EXPECT_NE(stateOf(board), before);
  board.makeCold();
  board.setConfig(Board::chipTag, 4, 7, 2);
  EXPECT_EQ(Dolm_Powerup(&context), 0u);
  EXPECT_EQ(stateOf(board), before);
  EXPECT_EQ(context.saved[SAVED_FLAGS], 0u);
  EXPECT_EQ(context.powerState, DOLM_D0);
}

TEST(Power, LightSleepKeepsTheClocks) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  const std::uint32_t core = board.pll(0x0D), display = board.pll(0x08);
  Dolm_Powerdown(&context, DOLM_D1);
  EXPECT_EQ(board.pll(0x0D), core);
  EXPECT_EQ(board.pll(0x08), display);
  EXPECT_FALSE(context.saved[SAVED_FLAGS] & (POWER_CORE_CLOCKS | POWER_DISPLAY_CLOCKS));
}

TEST(Power, RestoresOnlyWhatWasSaved) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  for (const std::uint32_t reg : {0x2D0, 0x2D4, 0x2EC}) board.write(reg, 0x12345);
  EXPECT_EQ(Dolm_Powerup(&board.dolm()), 0u);
  for (const std::uint32_t reg : {0x2D0, 0x2D4, 0x2EC}) EXPECT_EQ(board.read(reg), 0x12345u);
}

// On the oldest chips only the transmitter is stopped, not the clocks.
TEST(Power, OnlyTheTransmitterStopsOnPaldo) {
  Board board({.deviceId = 0x5144});
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  board.write(0x284, 4);
  board.write(0x2A4, 1);
  const std::uint32_t clocks = board.pll(0x14);
  Dolm_Powerdown(&context, DOLM_DEEPEST);
  EXPECT_EQ(board.read(0x284), 0u);
  EXPECT_EQ(board.read(0x2A4), 0u);
  EXPECT_EQ(board.pll(0x14), clocks);
  EXPECT_EQ(Dolm_Powerup(&context), 0u);
  EXPECT_EQ(board.read(0x2A4), 1u);
}

// The library does not run the command tables that would start such a board again.
TEST(Power, ColdBoardWithCommandTablesCannotPowerUp) {
  Board board({.deviceId = 0x5B60, .quarz = true});
  ASSERT_TRUE(board.bringUp());
  Dolm_Powerdown(&board.dolm(), DOLM_DEEPEST);
  board.makeCold();
  EXPECT_EQ(Dolm_Powerup(&board.dolm()), 1u);
}

}  // namespace
