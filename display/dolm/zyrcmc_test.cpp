#include <gtest/gtest.h>

#include "display/dolm/memory_sizing.h"
#include "display/testing/board.h"

namespace {

struct Sizing {
  std::uint16_t deviceId;
  bool cold, quarz;
  int channels;
  std::uint32_t megabytes, chosenChannels, width, size;
};

TEST(Sizing, FindsChannelsAndSize) {
  const Sizing cases[] = {
      {0x4E44, true, false, 1, 128, 0, 64, 128},  {0x4E44, true, false, 2, 128, 0, 128, 128},
      {0x4E44, true, false, 2, 256, 0, 128, 256}, {0x4E44, true, false, 2, 128, 1, 64, 64},
      {0x4964, true, false, 1, 128, 0, 64, 128},  {0x514C, true, false, 2, 128, 0, 128, 128},
      {0x5144, true, false, 1, 128, 0, 64, 128},  {0x5B60, false, true, 2, 128, 0, 128, 128},
      {0x5B60, false, true, 2, 128, 1, 64, 64},
  };
  for (const Sizing& row : cases) {
    SCOPED_TRACE(&row - cases);
    Board board({.deviceId = row.deviceId,
                 .cold = row.cold,
                 .quarz = row.quarz,
                 .megabytes = row.megabytes,
                 .channels = row.channels,
                 .sizeInMisc = false});
    ASSERT_TRUE(board.bringUp());
    DolmContext& context = board.dolm();
    context.controls[CONTROL_CHANNELS] = row.chosenChannels;
    board.write(0x50, 0x12345678);
    LegacyHeader header;
    ASSERT_TRUE(readLegacyHeader(&context, header));
    context.ranges[0].size = 0;
    const std::uint32_t size = row.quarz ? TavikQuarz_ulNoBiosMemoryConfigAndSize(&context, context.asic.registers)
                                         : sizeMemory(&context, context.asic.registers, header);
    EXPECT_EQ(size, row.size << 20);
    EXPECT_EQ(context.asic.busWidth, row.width);
    EXPECT_EQ(board.read(0x50), 0x12345678u);  // the display's register is restored
    EXPECT_FALSE(context.state & STATE_DISPLAYS_SAVED);
  }
}

// If the host can copy memory, the picture is preserved while the frame buffer moves.
TEST(Sizing, PictureIsPreservedWhenTheFrameBufferMoves) {
  static std::vector<const void*> sources;
  sources.clear();
  Board board;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  context.routines.copyMemory = [](void*, void*, const void* source, std::uint32_t count) {
    EXPECT_EQ(count, 256u << 10);
    sources.push_back(source);
    return 0u;
  };
  const auto place = [&] { return Sorvan_dolm_PostVidMemSizeDetection(&context, context.asic.registers, 128 << 20); };
  EXPECT_EQ(place(), 0u);
  EXPECT_TRUE(sources.empty());
  board.write(0x23C, 0);
  EXPECT_EQ(place(), 0u);
  ASSERT_EQ(sources.size(), 2u);
  EXPECT_EQ(sources[0], reinterpret_cast<void*>(0xE0000000));
  EXPECT_NE(sources[1], sources[0]);
  EXPECT_EQ(board.allocations, 0);

  // If there is no address range for it, nothing changes.
  context.ranges[0] = {2, 0, 0xFFFFFFFF, 1};
  EXPECT_EQ(place(), std::uint32_t{DOLM_RANGE_TAKEN});
  EXPECT_EQ(memoryResult(&context, 128 << 20), std::uint32_t{DOLM_RANGE_TAKEN});
  EXPECT_EQ(board.read(0x148), 0xE7FFE000u);
}

TEST(Sizing, GivesUpIfTheMemoryNeverResponds) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  DolmContext& context = board.dolm();
  LegacyHeader header;
  SgramTable table;
  ASSERT_TRUE(readLegacyHeader(&context, header));
  ASSERT_TRUE(Sorvandolm_boolReadSgramResetTable(&context, header, &table));
  board.stuck = true;
  board.microseconds = 0;
  Lumodolm_vResetSGRAM(&context, context.asic.registers, &table);
  EXPECT_TRUE(context.flags & FLAG_NO_STATUS);
  EXPECT_LT(board.microseconds, 2'000'000u);
}

TEST(Sizing, EmptySizeRegisterMeansEightMegabytes) {
  Board board;
  ASSERT_TRUE(board.bringUp());
  board.write(0xF8, 0);
  EXPECT_EQ(ReadAsicConfigMemsize(&board.dolm(), board.dolm().asic.registers), 8u << 20);
}

}  // namespace
