#include <atomic>
#include <thread>

#include "client/context/chip/chip_drawable.h"
#include "client/entry/submission/fake_ring.h"
#include "client/testing/test_context.h"

namespace {

struct BufferTail : FakeRing {
  TestContext context;
  CommandBuffer& commands = context->chipContext.commands;
  VertexBuffer& vertices = commands.vertices;
  std::uint32_t* const end = commands.hardEnd;

  void SetUp() override {
    FakeRing::SetUp();
    context->entry.qs = &qs;
    vertices.buffer = tarnex_DRMPoll(connection, qs.clientId);
    ASSERT_TRUE(vertices.buffer);
    vertices.begin = vertices.write = vertices.buffer->address;
    vertices.size = vertices.wantedSize = vertices.buffer->size;
  }
  std::ptrdiff_t tail() const { return 4 * (end - commands.hardEnd); }
};

// Writers rely on the reserved end of every command buffer, whether or not the vertex buffer is replaced.
TEST_F(BufferTail, IsReservedInEveryBuffer) {
  const IndirectBuffer* buffer = vertices.buffer;
  for (const bool kept : {true, false}) {
    for (const auto& [pads, bytes] : {std::pair{0, 1120}, {22, 1296}}) {
      commands.hardEnd = end;
      context->chipContext.primitivePadCount = static_cast<std::uint32_t>(pads);
      vertices.keep = kept;
      vertices.write = vertices.begin + kept;  // some vertices, or none
      __TavikRenewVertexBuffer(context.get());
      EXPECT_EQ(tail(), bytes);
      EXPECT_EQ(vertices.buffer, buffer);
    }
  }
}

TEST_F(BufferTail, KeepsVerticesUntilTheyAreDrawn) {
  IndirectBuffer* const old = vertices.buffer;
  commands.lastSubmitted = 7;
  vertices.write++;
  __TavikRenewVertexBuffer(context.get());
  EXPECT_NE(vertices.buffer, old);
  EXPECT_EQ(vertices.write, vertices.buffer->address);
  EXPECT_EQ(*old->age, 7u);
  EXPECT_EQ(*old->owner, 0u);
}

TEST_F(BufferTail, WaitsForTheChipWithoutAFreeBuffer) {
  while (tarnex_DRMPoll(connection, 99)) {
  }
  IndirectBuffer* const old = vertices.buffer;
  commands.lastSubmitted = 5;
  vertices.write++;
  std::atomic<bool> renewed = false;
  std::thread driver([&] {
    __TavikRenewVertexBuffer(context.get());
    renewed = true;
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_FALSE(renewed);
  __atomic_store_n(&control->completed, Stamp{5}, __ATOMIC_RELEASE);
  driver.join();
  EXPECT_EQ(vertices.buffer, old);
  EXPECT_EQ(vertices.write, vertices.begin);
}

}  // namespace
