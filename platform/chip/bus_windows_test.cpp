// Index and data registers, the page table, and scan-out.
#include <gtest/gtest.h>

#include <cstring>

#include "platform/chip/chip.h"
#include "platform/chip/scan_out.h"

namespace chip {
namespace {

TEST(BusWindows, AccessRegistersByIndexAndData) {
  std::vector<std::byte> video(1 << 20);
  Chip chip({.videoMemory = video});
  chip.writeRegister(0x00, 0x80000010);
  chip.writeRegister(0x04, 0x12345678);
  EXPECT_EQ(std::to_integer<int>(video[0x13]), 0x12);
  chip.writeRegister(0x00, 0xF8);
  EXPECT_EQ(chip.readRegister(0x04), 1u << 20);
  // Clocks and memory controller accept data only if the index was written with the write bit.
  const struct { std::uint32_t index, data, writable; } guarded[] = {{0x08, 0x0C, 0x80}, {0x1F8, 0x1FC, 0x100}};
  for (const auto& row : guarded) {
    chip.writeRegister(row.index, 5 | row.writable);
    chip.writeRegister(row.data, 77);
    chip.writeRegister(row.index, 5);
    chip.writeRegister(row.data, 99);
    EXPECT_EQ(chip.readRegister(row.data), 77u);
    chip.writeRegister(row.index, 6);
    EXPECT_EQ(chip.readRegister(row.data), 0u);
  }
}

TEST(BusWindows, PageTableMapsScatteredPages) {
  constexpr std::uint32_t videoAt = 0xD0000000, window = 0x10000000, pages = 0x40000000;
  std::vector<std::byte> video(1 << 20), system(16 * 4096);
  Chip chip({.deviceId = 0x5B60, .videoMemory = video, .videoAddress = videoAt});
  chip.attachMemory(pages, system);
  // Three pages out of order, followed by an unmapped one. The table takes the last 64 KiB of video memory.
  const std::uint32_t entries[] = {pages + 5 * 4096, pages + 6 * 4096, pages + 2 * 4096, 0};
  const std::uint32_t table = (1 << 20) - 65536;
  std::memcpy(&video[table], entries, sizeof entries);
  const std::pair<std::uint32_t, std::uint32_t> setup[] = {
      {0x13, videoAt + table}, {0x14, window}, {0x16, window + 0x3FFFFFF}, {0x10, 0x27}};
  for (const auto& [index, value] : setup) {
    chip.writeRegister(0x30, index);
    chip.writeRegister(0x34, value);
  }
  EXPECT_EQ(chip.memory.at(window + 100, 8000), &system[5 * 4096 + 100]);
  EXPECT_EQ(chip.memory.at(window + 4096, 8192), nullptr);
  {
    MemoryView view(chip.memory, window + 8000, 400, MemoryView::readWrite);
    ASSERT_TRUE(view);
    std::fill_n(view.data(), 400, std::byte{9});
  }
  EXPECT_EQ(system[6 * 4096 + 4095], std::byte{9});
  EXPECT_EQ(system[2 * 4096 + 207], std::byte{9});
  EXPECT_EQ(system[2 * 4096 + 208], std::byte{0});
  std::uint32_t word = 0;
  EXPECT_FALSE(chip.memory.read(window + 3 * 4096 - 2, &word, 4));
  EXPECT_FALSE(chip.memory.read(pages, &word, 4));
}

TEST(ScanOut, ReadsTheVisiblePartOfTheFrameBuffer) {
  std::vector<std::byte> video(1 << 20);
  Chip chip({.videoMemory = video, .videoAddress = 0xD0000000});
  const std::pair<std::uint32_t, std::uint32_t> setup[] = {
      {0x200, 1 << 16}, {0x208, 7 << 16}, {0x50, 4 << 8}, {0x224, 0x1000}, {0x22C, 256 / 8}};
  for (const auto& [address, value] : setup) chip.writeRegister(address, value);
  const std::uint16_t pixel = 0xF81F;
  std::memcpy(&video[0x1000 + 512 * 3 + 2 * 5], &pixel, 2);
  ScreenPicture picture = scanOut(chip.registers, chip.memory, 0);
  ASSERT_EQ(picture.pixels.size(), 16u * 8);
  EXPECT_EQ(picture.pixels[3 * 16 + 5], 0xFF00FFu);
  EXPECT_EQ(std::count(picture.pixels.begin(), picture.pixels.end(), 0u), 127);
  // No picture if the frame buffer reaches outside of memory.
  chip.writeRegister(0x224, 0xFFFF0);
  EXPECT_TRUE(scanOut(chip.registers, chip.memory, 0).pixels.empty());
}

}  // namespace
}  // namespace chip
