#include "client/chip/buffers/drawing_context.h"
#include "client/chip/fragments/pixel_state.h"
#include "client/context/chip/register_fields.h"

namespace {

struct ReversedDepth : testing::Test {
  ReversedDepth() {
    context.depth.windowSized = context.depth.hasHiZ = true;
    context.depth.hiZ = {
        .size = 1000, .chipOffset = 0, .width = 256, .height = 128, .secondSize = 1000, .secondOffset = 1000};
    EnableFlags& enabled = context->attribs.enables.flags;
    for (const EnableFlag flag : {ENABLE_DEPTH_TEST, ENABLE_STENCIL_TEST}) enabled.set(flag, true);
    context->attribs.colorBuffer.colorMask = 0;
    context->attribs.depth.func = GL_LEQUAL;
    context->attribs.depth.depthFlags = 0;
    StencilAttribs& stencil = context->attribs.stencil;
    stencil.depthFail[0] = stencil.depthFail[1] = GL_INCR;
    stencil.stencilFlags = 0;
    context->chipContext.hiZLessDirection = true;
  }

  // Validates the state for a pass. True: the depth test is reversed.
  bool pass() {
    __TavikUpdateDepthTestState(context.get());
    __TavikUpdateStencilTestState(context.get());
    __TavikUpdateReverseHiZ(context.get());
    __TavikUpdateHiZEnable(context.get());
    const RegisterShadow& shadow = context->chipContext.shadow;
    const std::uint32_t tests = shadow[REG_DEPTH_STENCIL_OPS];
    const bool reversed = (tests & DEPTH_FUNCTION) == DEPTH_GREATER;
    const std::uint32_t increment = __TavikStencilOpToHW(GL_INCR);
    EXPECT_EQ(tests & stencilTest(0, 0, 0, 7, 7),
              reversed ? stencilTest(0, 0, 0, increment, 0) : stencilTest(0, 0, 0, 0, increment));
    EXPECT_EQ(shadow[REG_HIZ_ENABLE] & HIZ_TEST, reversed)
        << "hierarchical Z may only reject fragments that change nothing";
    EXPECT_TRUE(!reversed || shadow[REG_HIZ_ENABLE] & HIZ_GREATER) << "and only those in front of the depth buffer";
    return reversed;
  }

  DrawingContext context;
};

TEST_F(ReversedDepth, LastsFromTheSecondFrameUntilDepthsAreWritten) {
  for (int frame = 0; frame < 3; ++frame) {
    context->chipContext.frameMark = true;  // as after a clear
    context->chipContext.reversedHiZ = context->chipContext.depthPassSeen = false;
    for (int i = 0; i < 4; ++i) EXPECT_EQ(pass(), frame > 0);
  }
  const std::vector<RegisterWrite> writes = registerWrites(context.run());
  EXPECT_GE(std::ranges::count(writes, RegisterWrite{REG_HIZ_OFFSET, 1}), 2) << "each frame has its own hierarchical Z";

  context->attribs.depth.depthFlags = DEPTH_WRITES;
  pass();
  context->attribs.depth.depthFlags = 0;
  EXPECT_FALSE(pass());
}

TEST(StereoOutput, GivesTheRightImageTheLeftOnesLayout) {
  DrawingContext context;
  DrawBuf right = context.color;
  right.chipAddress = 0x300000;
  context.drawable.frontRight = &right;
  __glDevice->asic.frameBufferAddress = 0x100000;
  context.drawable.chip.displayLayout[0] = 0x000CA200;
  context.run();
  context->chip.setStereoEnable(context.get(), 1);
  context->chip.setStereoEnable(context.get(), 0);
  EXPECT_EQ(
      registerWrites(context.run()),
      (std::vector<RegisterWrite>{{0x228, 0x0016F240}, {0x220, 0x200000}, {0x228, 0x0004F240}, {0x220, 0x200000}}));
}

}  // namespace
