#include "client/context/entry/vertex_heap.h"

#include <algorithm>
#include <random>

#include "client/entry/screens/fake_screen.h"

namespace {

struct VertexHeaps : FakeScreen {
  VertexHeaps() { ctx->options.heapsInVisibleVideo = true; }
};

TEST_F(VertexHeaps, AreAsLargeAsTheFirstBufferOrThirtyTwoPages) {
  CachedVertexBuffer small, large;
  ASSERT_TRUE(__glZOXTCLCreateCachedVertexBuffer(ctx.get(), &small, 100, 0));
  ASSERT_TRUE(__glZOXTCLCreateCachedVertexBuffer(ctx.get(), &large, 200000, 0));
  ASSERT_EQ(sizes.size(), 2u);
  EXPECT_EQ(sizes.begin()->second, 131072u);
  EXPECT_EQ(sizes.rbegin()->second, 200000u);
  EXPECT_FALSE(__glZOXTCLCreateCachedVertexBuffer(ctx.get(), &small, 17 << 20, 0));
  EXPECT_FALSE(__glZOXTCLCreateCachedVertexBuffer(ctx.get(), &small, 100, typeAgp)) << "no such memory is allowed";
  __glZOXTCLFreeCachedVertexBuffer(ctx.get(), &small);
  __glZOXTCLFreeCachedVertexBuffer(ctx.get(), &large);
  EXPECT_TRUE(sizes.empty());
}

TEST_F(VertexHeaps, BuffersNeverOverlap) {
  std::mt19937 random(4);
  std::vector<CachedVertexBuffer> buffers;
  VertexHeap* heaps = nullptr;
  const auto overlap = [](const CachedVertexBuffer& a, const CachedVertexBuffer& b) {
    return a.heap == b.heap && a.offset < b.offset + b.size && b.offset < a.offset + a.size;
  };
  for (int i = 0; i < 3000; i++) {
    if (buffers.size() > 40 || (!buffers.empty() && random() % 3 == 0)) {
      std::swap(buffers[random() % buffers.size()], buffers.back());
      __glZOXTCLFreeCachedVertexBufferFromHeap(ctx.get(), &buffers.back(), &heaps);
      buffers.pop_back();
      continue;
    }
    CachedVertexBuffer buffer;
    ASSERT_TRUE(__glZOXTCLCreateCachedVertexBufferFromHeap(ctx.get(), &buffer, 1 + random() % 20000, 0, &heaps));
    EXPECT_EQ(buffer.chipAddress % 4, 0u);
    EXPECT_LE(buffer.offset + buffer.size, buffer.heap->totalBytes);
    ASSERT_TRUE(std::none_of(buffers.begin(), buffers.end(), [&](auto& other) { return overlap(buffer, other); }));
    buffers.push_back(buffer);
  }
  for (CachedVertexBuffer& buffer : buffers) __glZOXTCLFreeCachedVertexBufferFromHeap(ctx.get(), &buffer, &heaps);
  EXPECT_EQ(heaps, nullptr);
}

TEST(Chunks, DoNotOverlapAndAreReused) {
  std::mt19937 random(5);
  ChunkPool pool;
  __ZOXChunkInit(&pool, 40, 16, 1024);
  std::vector<std::uint8_t*> chunks;
  for (int i = 0; i < 2000; i++) {
    if (random() % 5 < 3) {
      auto* chunk = static_cast<std::uint8_t*>(__ZOXChunkAlloc(&pool));
      ASSERT_EQ(reinterpret_cast<std::uintptr_t>(chunk) % 16, 0u);
      std::fill_n(chunk, 40, static_cast<std::uint8_t>(reinterpret_cast<std::uintptr_t>(chunk) / 16));
      chunks.push_back(chunk);
    } else if (!chunks.empty()) {
      std::swap(chunks[random() % chunks.size()], chunks.back());
      std::uint8_t* chunk = chunks.back();
      const auto mark = static_cast<std::uint8_t>(reinterpret_cast<std::uintptr_t>(chunk) / 16);
      EXPECT_EQ(std::count(chunk, chunk + 40, mark), 40);
      __ZOXChunkFree(&pool, chunk);
      chunks.pop_back();
    }
  }
  for (std::uint8_t* chunk : chunks) __ZOXChunkFree(&pool, chunk);
  EXPECT_EQ(pool.blocks, nullptr);
}

TEST(IndexCopies, PackTwoToADword) {
  const std::uint16_t shorts[] = {10, 11, 12};
  const std::uint8_t bytes[] = {10, 11};
  const std::uint32_t words[] = {10, 11, 12, 13, 14, 15, 16, 17, 18};
  std::uint32_t out[10];
  std::fill_n(out, 10, ~0u);
  EXPECT_EQ(__glTCLCopyIndicesShort(out, shorts, 0, 3), out + 2);
  EXPECT_EQ(out[0], 0x000B000Au);
  EXPECT_EQ(out[1], 12u);
  EXPECT_EQ(__glTCLCopyIndicesByte(out, bytes, 10, 2), out + 1);
  EXPECT_EQ(out[0], 0x00010000u);
  EXPECT_EQ(__glTCLCopyIndicesInt(out, words, 10, 9), out + 5);
  EXPECT_EQ(out[3], 0x00070006u);
  EXPECT_EQ(out[4], 8u);
  EXPECT_EQ(__glTCLCopyIndicesIntToInt(out, words, 1, 9), out + 9);
  EXPECT_EQ(out[8], 17u);
}

}  // namespace
