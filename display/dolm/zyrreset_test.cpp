#include <gtest/gtest.h>

#include <algorithm>

#include "display/dolm/zyr.h"
#include "display/testing/board.h"

namespace {

// A host that can exclude its interrupt handler.
void runRoutines(DolmContext& context) {
  context.routines.runSynchronised = [](void*, std::uint32_t, std::uint32_t (*routine)(DolmContext*),
                                        DolmContext* context) { return routine(context); };
}

TEST(DynamicClocks, ModesGateOrForceClocks) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  EXPECT_EQ(DOLMSetDynamicClock(&context, CLOCKS_FORCED_ON), 0u);
  EXPECT_EQ(board.pll(0x0D) & 0xFF8000, 0xFF8000u);
  EXPECT_EQ(DOLMSetDynamicClock(&context, CLOCKS_GATED), 0u);
  EXPECT_EQ(board.pll(0x0D) & 0x200000, 0u);
  board.writes.clear();
  EXPECT_EQ(DOLMSetDynamicClock(&context, 6), 1u);
  EXPECT_TRUE(board.writes.empty());
  context.disabled |= DISABLE_DYNAMIC_CLOCKS;
  EXPECT_EQ(DOLMSetDynamicClock(&context, 6), 0u);
}

// Clocks that mode 1 gates are forced on again by mode 0, on every kind of chip.
TEST(DynamicClocks, ModeZeroForcesClocksOnEveryChip) {
  for (const int id : {0x5144, 0x514C, 0x4964, 0x4E44, 0x4A48, 0x5A41, 0x5954}) {
    SCOPED_TRACE(id);
    Board board({.deviceId = static_cast<std::uint16_t>(id)});
    ASSERT_TRUE(board.bringUp());
    const auto gates = [&](std::uint32_t mode) {
      EXPECT_EQ(DOLMSetDynamicClock(&board.dolm(), mode), 0u);
      return std::array{board.pll(0x0D), board.pll(0x08), board.pll(0x2D)};
    };
    const auto forced = gates(0), gated = gates(1);
    EXPECT_NE(forced[0], gated[0]);
    EXPECT_EQ(gates(0)[1], forced[1]);
    for (const std::uint32_t mode : {2, 3, 4, 5}) EXPECT_EQ(gates(mode)[2] & 0xF8C0, 0xF8C0u);
  }
}

TEST(EngineReset, RunsOnlyWithTheHostsCallback) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  board.writes.clear();
  EXPECT_EQ(DOLMResetAndInitializeGUI(&context), 0u);
  EXPECT_EQ(std::ranges::count(board.writes, 0xF0u), 0);
  runRoutines(context);
  EXPECT_EQ(DOLMResetAndInitializeGUI(&context), 0u);
  EXPECT_EQ(std::ranges::count(board.writes, 0xF0u), 2);
  EXPECT_EQ(board.read(0xF0), 0u);

  context.disabled |= DISABLE_DYNAMIC_CLOCKS;
  EXPECT_EQ(DOLMResetAndInitializeGUI(&context), 0u);
  EXPECT_EQ(board.pll(0x0D) & 0xFF8000, 0xFF8000u);
}

TEST(FetchSize, DependsOnBridgeAndChip) {
  const struct {
    std::uint16_t deviceId;
    std::uint32_t vendor, device, kind, size;
  } cases[] = {{0x4E44, 0x8086, 0x2560, 0, 2}, {0x4E44, 0x10B9, 0x1647, 1, 0}, {0x4E44, 0x10B9, 0x1647, 2, 1},
               {0x4E44, 0x10B9, 0x1647, 0, 2}, {0x5954, 0x8086, 0x2560, 0, 1}, {0x5A41, 0x8086, 0x2560, 0, 1}};
  for (const auto& row : cases) {
    SCOPED_TRACE(&row - cases);
    Board board({.deviceId = row.deviceId});
    ASSERT_TRUE(board.bringUp());
    DolmContext& context = board.dolm();
    context.north.vendor = static_cast<std::uint16_t>(row.vendor);
    context.north.device = static_cast<std::uint16_t>(row.device);
    context.asic.fetchKind = row.kind;
    board.write(0x704, 0xFFFFFFFF);
    DOLM_SetMAXFetchSize(&context, context.asic.registers);
    EXPECT_EQ(board.read(0x704), 0xFFF3FFFF | row.size << 18);
  }
}

TEST(Recovery, HungEngineIsReset) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  // The display driver's host cannot run the reset, so the engine stays busy.
  board.stuck = true;
  EXPECT_EQ(DOLMDornaRecoveryBegin(&context), std::uint32_t{DOLM_STILL_BUSY});
  EXPECT_TRUE(board.read(0x1C) & 1 << 29);
  EXPECT_EQ(DOLMDornaRecoveryEnd(&context, 0), 0u);
  EXPECT_TRUE(context.flags & FLAG_NO_STATUS);
  board.stuck = false;
  EXPECT_EQ(Dolm_Powerup(&context), 0u);  // the chip may have recovered by itself
  board.stuck = true;

  context.routines.runSynchronised = [](void*, std::uint32_t, std::uint32_t (*routine)(DolmContext*),
                                        DolmContext* context) {
    Board::now().stuck = false;
    return routine(context);
  };
  EXPECT_EQ(DOLMDornaRecoveryBegin(&context), 0u);
  EXPECT_EQ(board.read(0x4018), 0x10017u);
  EXPECT_EQ(DOLMDornaRecoveryEnd(&context, 1), 0u);
  EXPECT_FALSE(board.read(0x1C) & 1 << 29);
  EXPECT_FALSE(context.flags & (FLAG_NO_STATUS | FLAG_RECOVERY));
}

TEST(Recovery, CompleteResetReinitialisesTheChip) {
  Board board({.deviceId = 0x4A4A});
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  ASSERT_TRUE(DolmCapsEnabled(&context.asic, CAP_CONFIG_RESET));
  board.write(0x15E0, 0x1234);
  board.write(0x770, 15);
  const auto before = board.config.at(Board::chipTag);
  EXPECT_EQ(DOLMDornaRecoveryBegin(&context), 0u);
  EXPECT_EQ(board.read(0x200), 0u);  // it was cold
  EXPECT_EQ(board.read(0x148), 0xE7FFE000u);
  EXPECT_EQ(board.read(0x15E0), 0x1234u);
  EXPECT_EQ(board.read(0x770), 15u);
  EXPECT_EQ(board.config.at(Board::chipTag), before);
  EXPECT_EQ(board.allocations, 0);

  // A board with command tables would stay uninitialised.
  Board express({.deviceId = 0x5B60, .quarz = true});
  ASSERT_TRUE(express.bringUp());
  DolmSetCaps(&express.dolm().asic, CAP_CONFIG_RESET);
  EXPECT_EQ(DOLMDornaRecoveryBegin(&express.dolm()), 0u);
  EXPECT_NE(express.read(0x200), 0u);
}

TEST(Recovery, CompleteResetNeedsBothFunctions) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  // This host cannot save the configuration of a second function, which the reset would clear.
  DolmSetCaps(&context.asic, CAP_MULTI_FUNCTION);
  board.write(0x200, 0x1234);
  std::uint8_t buffer[512];
  EXPECT_EQ(Dolm_CompleteASICReset(&context, context.asic.registers, buffer), 1u);
  EXPECT_EQ(board.read(0x200), 0x1234u);
}

}  // namespace
