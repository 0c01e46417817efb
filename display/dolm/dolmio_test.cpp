#include <gtest/gtest.h>

#include "display/dolm/dolmsteps.h"
#include "display/testing/board.h"

namespace {

// Initialises the context only as far as register accesses need it.
DolmContext& prepare(Board& board) {
  DolmContext& context = board.dolm();
  context.size = sizeof context;
  context.asic.registers = board.record.MMIO;
  context.asic.deviceId = board.setup.deviceId;
  context.asic.engineClock = 25000;
  EXPECT_EQ(Dolm_PreInit_AsicCaps(&context, &context.asic), 0u);
  return context;
}

TEST(Registers, PllAccessPreservesTheIndex) {
  Board board;
  DolmContext& context = prepare(board);
  board.write(0x08, 0x345);
  DolmLumoPllWriteUlong(&context, 0x0D, 0x12345678);
  EXPECT_EQ(board.read(0x08), 0x345u);
  EXPECT_EQ(board.pll(0x0D), 0x12345678u);
  Lumodolm_vPllMaskByte(&context, 0x0D, 2, 0x0A, 0xF0);
  EXPECT_EQ(DolmLumoPllReadUlong(&context, 0x0D), 0x123A5678u);
  EXPECT_EQ(board.read(0x08), 0x345u);
}

TEST(I2C, RequestsReturnTheirResultCode) {
  const struct {
    const char* name;
    DolmI2CRequest request;
    bool halted;
    std::uint32_t result;
    std::size_t transfers;
  } cases[] = {
      {"write", {.mode = 4, .writeAddress = 0x70, .writeLength = 2, .operation = 2}, false, 0, 1},
      {"no device at the address", {.mode = 4, .writeAddress = 0x72, .writeLength = 2, .operation = 2}, false, 100, 1},
      {"halted", {.mode = 4, .writeAddress = 0x70, .writeLength = 2, .operation = 2}, true, 101, 1},
      {"too long", {.mode = 4, .writeAddress = 0x70, .writeLength = 16, .operation = 2}, false, 2, 0},
      {"too long a selection",
       {.mode = 4, .readAddress = 0x71, .readCount = 1, .writeAddress = 0x70, .writeLength = 16, .operation = 1},
       false,
       2,
       0},
      {"the host's own device", {.mode = 1, .readAddress = 0xC1, .readCount = 1, .operation = 1}, false, 102, 0},
      {"unknown mode", {.mode = 2, .writeAddress = 0x70, .operation = 2}, false, 103, 0},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    Board board;
    DolmContext& context = prepare(board);
    board.i2cHalted = row.halted;
    board.write(0x90, 0x12000800), board.write(0x94, 0x345);
    const std::uint8_t data[16] = {1, 2};
    std::uint8_t answer[16];
    DolmI2CRequest request = row.request;
    request.size = sizeof request, request.writeData = data, request.readBuffer = answer;
    EXPECT_EQ(Dolm_Sorvan_WriteReadI2C(&context, &request), row.result);
    EXPECT_EQ(board.transfers.size(), row.transfers);
    EXPECT_EQ(board.read(0x90) & ~7u, 0x12000800u);
    EXPECT_EQ(board.read(0x94), 0x345u);
  }
}

TEST(I2C, LongReadsAreSplitIntoBlocks) {
  Board board;
  DolmContext& context = prepare(board);
  const std::uint8_t selected = 5;
  std::uint8_t answer[31] = {};
  DolmI2CRequest request = {.size = sizeof request,
                            .mode = 4,
                            .readAddress = 0x71,
                            .readCount = 31,
                            .writeAddress = 0x70,
                            .writeLength = 1,
                            .operation = 1,
                            .speed = 100,
                            .writeData = &selected,
                            .readBuffer = answer};
  ASSERT_EQ(Dolm_Sorvan_WriteReadI2C(&context, &request), 0u);
  ASSERT_EQ(board.transfers.size(), 4u);
  const std::vector<std::uint8_t> selection = {0x70, 5}, address = {0x71};
  EXPECT_EQ(board.transfers[0].sent, selection);
  EXPECT_FALSE(board.transfers[0].stop);
  const std::uint32_t lengths[] = {15, 15, 1};
  for (std::size_t i = 0; i < 3; i++) {
    const Transfer& part = board.transfers[i + 1];
    EXPECT_EQ(part.length, lengths[i]);
    EXPECT_EQ(part.start, i == 0);
    EXPECT_EQ(part.sent.size(), i == 0 ? 1u : 0u);
    EXPECT_EQ(part.stop, i == 2);
  }
  EXPECT_EQ(answer[14], 0x1E);
  EXPECT_EQ(answer[15], 0x10);
}

}  // namespace
