// The main road whole: a program is activated, its packets go to the chip, and the chip runs what then lies in its
// memory.
#include <gtest/gtest.h>

#include "client/chip/registers.h"
#include "client/shaders/il/text.h"
#include "client/shaders/vertex/il_program.h"
#include "client/shaders/vertex/lockstep.h"
#include "client/testing/test_context.h"
#include "platform/chip/vertex_state.h"

namespace {

class Loading : public ::testing::Test {
 protected:
  Loading() : chip({.deviceId = 0x4E44, .videoMemory = memory}) {
    ChipContext& c = context->chipContext;
    c.commands.begin = c.commands.write = words;
    c.commands.hardEnd = std::end(words);
    c.rsBlockRegister = REG_RASTER_BLOCK;
    c.vertexConstBase = 512;
    c.programInstructions = 256;
    context->attribs.enables.flags.set(ENABLE_VERTEX_PROGRAM, true);
    context->attribs.enables.flags.set(ENABLE_VERTEX_PROGRAMMABLE, true);
  }
  ~Loading() override {
    __TavikReleaseILVS(context.get(), &program);
    ilRelease(program.stream, context.get());
  }

  void write(const std::string& text) {
    ilRelease(program.stream, context.get());
    program.compiled = program.failed = 0;
    for (const std::uint32_t token : ilAssemble(text)) ilAppend(program.stream, context.get(), token);
  }
  // The chip gets everything that was written since.
  void submit() {
    CommandBuffer& commands = context->chipContext.commands;
    EXPECT_TRUE(chip.execute({commands.begin, commands.write}));
    commands.write = commands.begin;
  }
  std::array<chip::Vector, chip::outputCount> run(const std::vector<chip::Vector>& inputs) {
    const std::uint32_t last = chip.readRegister(0x22D0) >> 20 & 0x3FF;
    const auto result = chip::runVertexProgram({chip.vertex->instructions.data(), last + 1}, chip.vertex->constants,
                                               inputs, chip::Generation::tavik);
    EXPECT_EQ(result.fault, "");
    return result.outputs;
  }

  std::vector<std::byte> memory = std::vector<std::byte>(1 << 20);
  std::uint32_t words[8192];
  TestContext context;
  ILVertexProgram program = {};
  chip::Chip chip;
};

TEST_F(Loading, ProgramAndConstantsReachTheEngine) {
  write("vertex|mmul pos0, v0, c0|sin r0, v1|mul col0, r0, c4|end");
  for (int i = 0; i < 5; ++i) program.constants[i][i % 4] = std::bit_cast<std::uint32_t>(2.0f + static_cast<float>(i));
  program.constantCount = 5;
  ASSERT_EQ(__TavikActivateILVS(context.get(), &program, 2), 0);
  EXPECT_EQ(context->vertexPrograms.currentIl, &program);
  submit();
  auto outputs = run({{1, 2, 3, 4}, {0, 0, 0, 0.5f}});
  EXPECT_EQ(outputs[0], (chip::Vector{2, 6, 12, 20}));
  EXPECT_NEAR(outputs[1][0], 6 * 0.4794255f, 1e-4);
  EXPECT_EQ(chip.readRegister(REG_VERTEX_OUTPUT_0), 3u);

  // Its maker counts its own constants only; the translator's must come along all the same.
  program.constantCount = 5;
  program.constants[0][0] = std::bit_cast<std::uint32_t>(7.0f);
  std::ranges::fill(chip.vertex->constants, chip::Vector{});
  EXPECT_EQ(__TavikLoadILVSConstants(context.get(), &program), 0);
  submit();
  outputs = run({{1, 2, 3, 4}, {0, 0, 0, 0.5f}});
  EXPECT_EQ(outputs[0][0], 7);
  EXPECT_NEAR(outputs[1][0], 6 * 0.4794255f, 1e-4);
}

TEST_F(Loading, LongProgramsTakeTheNullProgramsPlace) {
  std::string text = "vertex|";
  for (int i = 0; i < 253; ++i) text += "add r0, r0, v0|";
  write(text + "mov pos0, r0|end");
  EXPECT_EQ(__TavikActivateILVS(context.get(), &program, 1), 0);
  EXPECT_FALSE(context->chipContext.programMemory.nullProgramLost);
  write(text + "add r0, r0, v0|mov pos0, r0|end");
  EXPECT_EQ(__TavikActivateILVS(context.get(), &program, 1), 0);
  EXPECT_TRUE(context->chipContext.programMemory.nullProgramLost);
}

TEST_F(Loading, WhatTheChipCannotRunStaysRefused) {
  write("vertex|ifc.lt v0, v1|mov pos0, v0|endif|end");
  EXPECT_EQ(__TavikActivateILVS(context.get(), &program, 2), 1);
  EXPECT_TRUE(program.failed);
  EXPECT_EQ(__TavikActivateILVS(context.get(), &program, 2), 1);
  EXPECT_EQ(context->chipContext.commands.write, words);
}

}  // namespace
