#include "client/context/dlist/heap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

TEST(ListHeap, KeepsContentsInRandomOrder) {
  std::mt19937 random(7);
  DlHeap* const heap = DlHeapCreate();
  struct Block {
    std::uint8_t* memory;
    std::uint32_t size;
    std::uint8_t mark;
  };
  std::vector<Block> blocks;
  const auto holds = [](const Block& b, std::uint32_t size) {
    return std::all_of(b.memory, b.memory + size, [&](std::uint8_t byte) { return byte == b.mark; });
  };
  for (int step = 0; step < 20000; ++step) {
    const std::uint32_t size = 1 + random() % (random() % 50 ? 3000 : 900000);
    const std::size_t which = blocks.empty() ? 0 : random() % blocks.size();
    if (blocks.size() < 200 && (blocks.empty() || random() % 3 == 0)) {
      blocks.push_back({static_cast<std::uint8_t*>(DlHeapAlloc(heap, size)), size, std::uint8_t(step)});
      std::memset(blocks.back().memory, blocks.back().mark, size);
    } else if (random() % 2) {
      Block& b = blocks[which];
      const std::uint32_t kept = std::min(size, b.size);
      b.memory = static_cast<std::uint8_t*>(DlHeapReAlloc(heap, b.memory, size));
      ASSERT_TRUE(holds(b, kept));
      b.size = size;
      std::memset(b.memory, b.mark, size);
    } else {
      ASSERT_TRUE(holds(blocks[which], blocks[which].size));
      DlHeapFree(heap, blocks[which].memory);
      blocks.erase(blocks.begin() + static_cast<std::ptrdiff_t>(which));
    }
  }
  EXPECT_GT(heap->total, 0u);
  for (const Block& b : blocks) DlHeapFree(heap, b.memory);
  EXPECT_EQ(heap->total, 0u);  // each arena was freed with its last block
  DlHeapDestroy(heap);
}

TEST(ListHeap, ShrinksInPlace) {
  DlHeap* const heap = DlHeapCreate();
  void* const block = DlHeapAlloc(heap, 16000);
  void* const behind = DlHeapAlloc(heap, 100);
  EXPECT_EQ(DlHeapReAlloc(heap, block, 40), block);
  EXPECT_EQ(DlHeapReAlloc(heap, block, 15000), block);  // what it gave back is still free
  DlHeapFree(heap, block);
  DlHeapFree(heap, behind);
  DlHeapDestroy(heap);
}
