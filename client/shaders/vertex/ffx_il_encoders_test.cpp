/*
 * Runs the fixed-function encoders on a small hand-made program and compares the disassembled
 * instructions with expected text. The fixture supplies the stream, three source operands and a
 * counting register allocator, so that a run also shows whether the encoder gave its temporaries
 * back. A separate test fills a token stream past its capacity, first with working memory and then
 * with an allocator that fails.
 */
#include <gtest/gtest.h>

#include "client/context/chip/program_routines.h"
#include "client/shaders/il/text.h"
#include "client/shaders/vertex/ffx.h"
#include "client/shaders/vertex/il_program.h"
#include "client/testing/test_context.h"

namespace {

// Kept outside the fixture because the allocator callbacks are plain function pointers, so their
// lambdas can't capture anything.
int temporariesHeld;

class FixedFunctionEncoders : public ::testing::Test {
 protected:
  FixedFunctionEncoders() {
    temporariesHeld = 0;
    program.context = context.get();
    program.il = &il;
    program.allocateTemp = [](FfxProgram*, std::int32_t, FfxTempDescriptor* descriptor) {
      // Numbering from 9 keeps scratch registers apart from r0 and r3, which the operands use.
      // Since the next number follows from the count held, releases have to come in reverse order
      // of allocation.
      descriptor->index = 9 + temporariesHeld++;
      return 0;
    };
    program.freeTemp = [](FfxProgram*, FfxTempDescriptor*) { --temporariesHeld; };
  }
  ~FixedFunctionEncoders() override { ilRelease(il.stream, context.get()); }

  // Output of the encoder as text, without the header.
  std::string written(FfxEncoder encoder, const FfxDestination& to) {
    // Dropping the old tokens lets one fixture run many encoders, but the header then has to be
    // appended again before the disassembly.
    ilRelease(il.stream, context.get());
    for (const std::uint32_t token : {ilVersionToken, ilVertexHeader}) ilAppend(il.stream, context.get(), token);
    encoder(&program, to, a, b, c);
    EXPECT_EQ(temporariesHeld, 0);
    // The header takes up the first seven characters of the text.
    return ilDisassemble(il.stream.program()).substr(7);
  }

  TestContext context;
  ILVertexProgram il = {};
  FfxProgram program = {};
  const FfxDestination temporary = {IL_REG_TEMP, 0, {true, true, true, true}};
  const FfxSource a = {IL_REG_INPUT, 2, {0, 1, 2, 3}, {}};
  // Printed as c7.-zyx1: the first lane is negated, and select 5 reads as the number 1.
  const FfxSource b = {IL_REG_CONST, 7, {2, 1, 0, 5}, {true}};
  const FfxSource c = {IL_REG_TEMP, 3, {0, 0, 0, 3}, {}};
};

TEST_F(FixedFunctionEncoders, EmitIL) {
  const std::pair<FfxEncoder, const char*> cases[] = {
      {__glZOXTCLFFXOpcodeMove, "mov r0, v2\n"},
      {__glZOXTCLFFXOpcodeDotProduct, "dp4 r0, v2, c7.-zyx1\n"},
      {__glZOXTCLFFXOpcodeMultiplyAdd, "mad r0, v2, c7.-zyx1, r3.xxxw\n"},
      {__glZOXTCLFFXOpcodeSetLessThan, "set.lt r0, v2, c7.-zyx1\n"},
      {__glZOXTCLFFXOpcodeSetGreaterThanEqual, "set.ge r0, v2, c7.-zyx1\n"},
      {__glZOXTCLFFXOpcodeRecipSqrtFF, "rsq#1 r0, v2\n"},
      {__glZOXTCLFFXOpcodePowerFuncFF_Clamp01, "pow r0.xyzw^sat, v2, c7.-zyx1\n"},
      {__glZOXTCLFFXOpcodeMultiplyX2Add, "add r9, v2, v2\nmad r0, r9, c7.-zyx1, r3.xxxw\n"},
      {__glZOXTCLFFXOpcodeMultiplyClamp, "mul r9, v2, c7.-zyx1\nmax r9, r9.wwww, r3.xxxx\nmin r0, r9.wwww, r3.wwww\n"},
      {__glZOXTCLFFXOpcodeLightCoeffDX, "mov r9.x___, c7.-zyx1\nmov r9._y__, v2\nmov r9.___w, r3.xxxw\nlit r0, r9\n"},
  };
  for (const auto& [encoder, text] : cases) EXPECT_EQ(written(encoder, temporary), text);

  // Colours always have a modifier, which holds the write mask alone.
  EXPECT_EQ(written(__glZOXTCLFFXOpcodeMove, {IL_REG_COLOR, 0, {true, true, true, true}}), "mov col0.xyzw, v2\n");
  // This encoder asks for saturation, yet the text has no ^sat, because a colour destination keeps
  // only its write mask.
  EXPECT_EQ(written(__glZOXTCLFFXOpcodePowerFuncFF_Clamp01, {IL_REG_SECONDARY, 1, {false, false, false, true}}),
            "pow sec1.___w, v2, c7.-zyx1\n");
}

TEST(TokenStream, GrowsAndReportsOutOfMemory) {
  TestContext context;
  ILTokenStream stream = {};
  // One token more than 128, so the stream has to grow to 256 with its contents kept.
  for (std::uint32_t i = 0; i < 129; ++i) ilAppend(stream, context.get(), i);
  EXPECT_EQ(stream.capacity, 256u);
  for (std::uint32_t i = 0; i < 129; ++i) ASSERT_EQ(stream.tokens[i], i);
  const auto allocate = context->imports.malloc;
  context->imports.malloc = [](std::size_t) -> void* { return nullptr; };
  // Tokens 129 to 255 still fit in the 256 places. The last one, 256, needs more memory, so it
  // sets `failed` and the count stays at 256.
  for (std::uint32_t i = 129; i < 257; ++i) ilAppend(stream, context.get(), i);
  EXPECT_TRUE(stream.failed);
  EXPECT_EQ(stream.count, 256u);
  // The working allocator goes back in before clean-up starts.
  context->imports.malloc = allocate;
  ilRelease(stream, context.get());
}

}  // namespace
