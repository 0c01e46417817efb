// Initialises complete boards as the display driver does.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "display/dolm/vbios.h"
#include "display/testing/board.h"

namespace {

void expectUsable(Board& board) {
  EXPECT_EQ(board.read(0x148), 0xE7FFE000u);
  EXPECT_EQ(board.read(0x23C), 0xE0000000u);
  EXPECT_EQ(board.read(0xF8), 128u << 20);
  EXPECT_EQ(board.dolm().asic.memorySize, 128u << 20);
  EXPECT_EQ(board.dolm().asic.busWidth, 128u);
  EXPECT_EQ(board.pll(0x0C) & 3, 0u);
  EXPECT_EQ(board.read(0x704) >> 18 & 3, 2u);
}

TEST(BringUp, ColdAndPostedBoardsReachTheSameState) {
  const BoardSetup setups[] = {{.cold = true}, {.cold = true, .sizeInMisc = false}, {}, {.sizeInMisc = false}};
  for (const BoardSetup& setup : setups) {
    SCOPED_TRACE(testing::Message() << "cold " << setup.cold << ", size in misc " << setup.sizeInMisc);
    Board board(setup);
    ASSERT_TRUE(board.bringUp());
    expectUsable(board);
    EXPECT_EQ(board.read(0x30), 0x5133A3A0u);
    EXPECT_EQ(board.read(0x4018), 0x10017u);
    EXPECT_EQ(board.read(0x42C8), 3u);
    EXPECT_EQ(board.read(0x2080), 0x240455u);
    EXPECT_EQ(board.read(0x120), 0x11u);  // the first register table
    EXPECT_EQ(board.read(0x124), 5u);     // the register table after the PLLs
    EXPECT_EQ(board.allocations, 0);
  }
}

TEST(BringUp, InitialisesEveryFamily) {
  for (const int id : {0x5144, 0x514C, 0x4144, 0x4150, 0x4E50, 0x4964, 0x4C64, 0x5960, 0x5C61, 0x4148, 0x3150, 0x5B60,
                       0x4A48, 0x5548, 0x564A})
    for (const bool cold : {true, false}) {
      SCOPED_TRACE(testing::Message() << std::hex << id << (cold ? " cold" : " posted"));
      Board board({.deviceId = static_cast<std::uint16_t>(id), .cold = cold, .sizeInMisc = false});
      ASSERT_TRUE(board.bringUp());
      expectUsable(board);
    }
}

// The host's BIOS has set up the memory of an integrated chip: its addresses must not change.
TEST(BringUp, IntegratedChipsKeepTheirAddresses) {
  for (const int id : {0x5834, 0x5A41, 0x5954}) {
    SCOPED_TRACE(id);
    Board board({.deviceId = static_cast<std::uint16_t>(id)});
    ASSERT_TRUE(board.bringUp());
    EXPECT_EQ(board.read(0x148), 0xE7FFE000u);
    EXPECT_EQ(board.read(0x23C), 0xE0000000u);
    EXPECT_EQ(board.dolm().asic.memorySize, 128u << 20);
  }
}

TEST(BringUp, RunningMobileChipIsNotInitialisedAgain) {
  Board board({.deviceId = 0x4E54});
  board.pll(0x0A) = 0x00123456;
  ASSERT_TRUE(board.bringUp());
  expectUsable(board);
  EXPECT_EQ(board.pll(0x0A), 0x00123456u);  // no PLL table
  EXPECT_EQ(board.read(0x120), 0u);         // no register table
}

TEST(BringUp, RunningBoardWithCommandTables) {
  for (const int id : {0x3150, 0x5548, 0x564A, 0x4E44}) {
    SCOPED_TRACE(id);
    Board board({.deviceId = static_cast<std::uint16_t>(id), .quarz = true});
    ASSERT_TRUE(board.bringUp());
    expectUsable(board);
  }
  Board board({.deviceId = 0x5B60, .quarz = true});
  ASSERT_TRUE(board.bringUp());
  expectUsable(board);
  EXPECT_EQ(board.getConfig(Board::chipTag, 0x60), 0x100u);
  EXPECT_EQ(board.read(0x30) & 0xFFFFFF00, 0u);  // an index on this chip, not the bus control
  EXPECT_EQ(board.allocations, 2);               // the BIOS image and the pool stay allocated
}

TEST(BringUp, FrameBufferMovesToItsBusAddress) {
  Board board;
  board.write(0x23C, 0);
  board.write(0x148, 0x07FF0000);
  ASSERT_TRUE(board.bringUp());
  expectUsable(board);
  const auto first = std::ranges::find(board.writes, 0x148u), base = std::ranges::find(board.writes, 0x23Cu);
  const auto last = std::find(board.writes.rbegin(), board.writes.rend(), 0x148u).base() - 1;
  EXPECT_TRUE(first < base && base < last);  // memory covers all addresses while the base of the displays changes
}

TEST(BringUp, DetectsHalfAGibibyte) {
  Board board({.deviceId = 0x5B60, .quarz = true, .megabytes = 512});
  ASSERT_TRUE(board.bringUp());
  EXPECT_EQ(board.read(0xF8), 512u << 20);
}

TEST(BringUp, ReportsTheFailingStep) {
  const std::string adapter = "DOLMNoBiosInitializeAdpater() failed, error ";
  const struct {
    const char* name;
    BoardSetup setup;
    void (*change)(Board& board);
    std::string message;
  } cases[] = {
      {"register table", {.cold = true}, [](Board& b) { b.bios.bytes[b.bios.slot(LEGACY_REGISTERS)] |= 1; }, "1"},
      {"PLL table's revision",
       {},
       [](Board& b) {
         b.bios.bytes[b.bios.slot(LEGACY_PLLS) - 1] = 3;
         b.bios.putHalf(b.bios.slot(LEGACY_REGISTERS), 0x20);  // changes a register that must be restored
       },
       "1"},
      {"stopped clocks and no PLL table",
       {.cold = true},
       [](Board& b) { b.bios.putHalf(b.bios.header() + LEGACY_PLLS, 0); },
       "1"},
      {"no memory", {.cold = true, .sizeInMisc = false}, [](Board& b) { b.memoryAnswers = false; }, "5"},
      {"command tables on a cold chip", {.deviceId = 0x5B60, .cold = true, .quarz = true}, [](Board&) {}, "1"},
      {"dead chip", {}, [](Board& b) { b.stuck = true; }, "1"},
      {"dead mobile chip", {.deviceId = 0x4E54}, [](Board& b) { b.stuck = true; }, "1"},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    Board board(row.setup);
    row.change(board);
    for (const std::uint32_t reg : {0x20, 0x24, 0x50}) board.write(reg, 0x1230000 + reg);
    EXPECT_FALSE(board.bringUp());
    EXPECT_TRUE(board.logged(adapter + row.message)) << testing::PrintToString(board.log);
    for (const std::uint32_t reg : {0x20, 0x24, 0x50}) EXPECT_EQ(board.read(reg), 0x1230000 + reg);
    EXPECT_LT(board.microseconds, 10'000'000u);
    EXPECT_FALSE(board.dolm().disabled & 0x8);  // the next attempt must not skip steps
  }
}

// All these tables are optional.
TEST(BringUp, EmptySlotsMeanAbsentTables) {
  Board board;
  for (const std::uint32_t slot : {LEGACY_REGISTERS, LEGACY_PLLS, LEGACY_CHAINED_REGISTERS})
    board.bios.putHalf(board.bios.header() + slot, 0);
  ASSERT_TRUE(board.bringUp());
  expectUsable(board);
}

TEST(BringUp, ProgramsI2CDevicesOnTheBoard) {
  Board board({.cold = true});
  const auto slot = [&](std::uint32_t headerByte, std::initializer_list<int> table) {
    board.bios.putHalf(board.bios.header() + headerByte, board.bios.add(table));
  };
  // Two devices, the first one disabled.
  slot(LEGACY_TMDS, {2, 0, 0,    2,                                         //
                     0, 0, 0x70, 5, 0, 0,    0x01, 0xC0, 1,    0xFF, 0xFF,  //
                     0, 0, 0x70, 5, 0, 0x80, 0x08, 0xC0, 0x35, 0xFF, 0xFF});
  slot(LEGACY_FAN, {1, 0, 0x72, 5, 0x09, 0xC0, 0x36, 0x28, 0x01, 7, 0, 0, 0, 0xFF, 0xFF});
  const std::uint32_t spread =
      board.bios.add({2, 0, 2, 0x0D, 5, 0, 0, 0, 0, 0, 0, 0, 0, 0x70, 6, 0x81, 5});  // the last entry is truncated
  slot(LEGACY_SPREAD_SPECTRUM, {8,
                                30,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                0,
                                static_cast<int>(spread & 0xFF),
                                static_cast<int>(spread >> 8)});
  ASSERT_TRUE(board.bringUp());
  std::vector<std::vector<std::uint8_t>> sent;
  for (const Transfer& transfer : board.transfers) sent.push_back(transfer.sent);
  EXPECT_EQ(sent, (std::vector<std::vector<std::uint8_t>>{{0x70, 6, 0x81}, {0x70, 8, 0x35}, {0x72, 9, 0x36}}));
  EXPECT_EQ(board.read(0x128), 7u);  // the fan table's register write, after its I2C write
  EXPECT_LT(board.microseconds, 300'000u);
}

// BIOS images are not trusted: whatever they contain, initialisation must end and must not read outside the image.
TEST(BringUp, SurvivesDamagedImages) {
  std::mt19937 random(13);
  int successes = 0;
  for (int run = 0; run < 400; run++) {
    SCOPED_TRACE(run);
    Board board({.deviceId = static_cast<std::uint16_t>(run & 1 ? 0x4E44 : 0x5B60),
                 .cold = (run & 4) != 0,
                 .quarz = (run & 3) == 2,
                 .sizeInMisc = (run & 8) != 0});
    for (int damage = 0; damage < 8; damage++) {
      const std::uint32_t at = damage < 5 ? 0x300 + random() % 116 : 0x400 + random() % 0x300;
      board.bios.bytes[at] = static_cast<std::uint8_t>(random());
    }
    successes += board.bringUp();
  }
  EXPECT_GT(successes, 20);
  EXPECT_LT(successes, 380);
}

}  // namespace
