#include "client/context/chip/z_fill_pass.h"

#include "client/chip/buffers/drawing_context.h"

namespace {

TEST(ZFillPass, KeepsAShareOfTheDepthDraws) {
  DrawingContext context;
  ZFillPassList& list = context->chipContext.zFill;
  list.batching = true;
  list.cost = 6;
  context->chipContext.shadow[REG_COLOR_CHANNELS] = ALL_CHANNELS;
  CommandBuffer& commands = context->chipContext.commands;
  std::uint32_t* const in = commands.begin;
  commands.write = std::fill_n(in, 64, packetFiller);
  ASSERT_EQ(__TavikZFillPassSendColorMask(context.get(), in), in + 2);
  for (std::uint32_t draw = 0; draw < 12; ++draw) {
    context->chipContext.shadow[REG_DEPTH_CONTROL] = draw < 10 ? DEPTH_ENABLE | DEPTH_WRITE_ENABLE : DEPTH_ENABLE;
    EXPECT_EQ(__TavikZFillPassRecordDraw(context.get(), in + 4 + 4 * draw, 4), 4u);
  }
  EXPECT_TRUE(__TavikWillDoZFillPass(context.get()));
  in[60] = operationHeader(OP_DRAW_IMMEDIATE, 1);
  EXPECT_FALSE(__TavikWillDoZFillPass(context.get())) << "a draw that was not recorded would be executed twice";
  in[60] = packetFiller;
  std::vector<std::uint32_t> expected(in, in + 64), out(64);
  expected[1] = 0;
  for (std::uint32_t draw = 0; draw < 12; ++draw)
    if (draw != 9) expected[4 + 4 * draw] = 0xC0021000;
  EXPECT_EQ(__TavikGenerateZFillPass(context.get(), out.data(), in, 64), 64u);
  EXPECT_EQ(out, expected);
  EXPECT_FALSE(list.batching);
}

TEST(ZFillPass, StopsWhenTheListIsFull) {
  DrawingContext context;
  ZFillPassList& list = context->chipContext.zFill;
  list.batching = true;
  std::uint32_t packet[4] = {};
  for (std::uint32_t i = 0; i < zFillEntries; ++i) __TavikZFillPassRecordDraw(context.get(), packet, 4);
  EXPECT_TRUE(list.batching);
  EXPECT_EQ(list.count, zFillEntries);
  __TavikZFillPassRecordDraw(context.get(), packet, 4);
  EXPECT_FALSE(list.batching);
}

}  // namespace
