#include "client/context/chip/packets.h"

#include <gtest/gtest.h>

#include "client/testing/test_context.h"

namespace {

TEST(Reserve, FailsWithoutSpace) {
  TestContext context;
  CommandBuffer& commands = context->chipContext.commands;
  const auto room = static_cast<std::uint32_t>(commands.roomLeft());
  EXPECT_EQ(reserve(context.get(), room), commands.write);
  EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});

  commands.loadingContext = true;  // a submission cannot make room
  EXPECT_EQ(reserve(context.get(), room + 1), nullptr);
  EXPECT_EQ(glGetError(), GLenum{GL_OUT_OF_MEMORY});
  EXPECT_FALSE(PacketWriter(context.get(), room + 1));
  EXPECT_TRUE(context.packets().empty());
}

TEST(Reserve, FailsWithoutCommandBuffer) {
  TestContext context;
  context->chipContext.commands = {};
  EXPECT_EQ(reserve(context.get(), 1), nullptr);
  EXPECT_EQ(glGetError(), GLenum{GL_OUT_OF_MEMORY});
}

TEST(PacketWriter, WritesMatchingPacketHeaders) {
  TestContext context;
  const std::uint32_t values[] = {7, 8, 9};
  {
    PacketWriter out(context.get(), 20);
    out.reg(0x4E4C, 2).regs(0x4E00, {3, 4}).regs(0x4C00, values, 3);
    out.at(writePerGpu(out.position(), OP_SECOND_GPU, 0x4018, 5));
  }
  const std::vector<std::uint32_t> expected = {0x1393, 2, 0x11380, 3, 4, 0x21300, 7, 8, 9, 0xC0013100, 0x1006, 5};
  EXPECT_EQ(std::vector(context.packets().begin(), context.packets().end()), expected);
}

}  // namespace
