// Activates vertex programs as the driver does, sends the packets to the chip model, and runs what is then in its
// memory.
#include <gtest/gtest.h>

#include "client/context/chip/registers.h"
#include "client/shaders/il/text.h"
#include "client/shaders/vertex/il_program.h"
#include "client/shaders/vertex/vertex_lockstep.h"
#include "client/testing/test_context.h"

namespace {

class Loading : public ::testing::Test {
 protected:
  ~Loading() override {
    __TavikReleaseILVS(context.get(), &program);
    ilRelease(program.stream, context.get());
  }
  void write(const std::string& text) {
    ilRelease(program.stream, context.get());
    program.compiled = program.failed = 0;
    for (const std::uint32_t token : ilAssemble(text)) ilAppend(program.stream, context.get(), token);
  }

  TestContext context;
  LoadedChip loaded{context.get()};
  ILVertexProgram program = {};
};

TEST_F(Loading, ProgramAndConstantsReachTheEngine) {
  write("vertex|mmul pos0, v0, c0|sin r0, v1|mul col0, r0, c4|end");
  for (int i = 0; i < 5; ++i) program.constants[i][i % 4] = std::bit_cast<std::uint32_t>(2.0f + static_cast<float>(i));
  program.constantCount = 5;
  ASSERT_EQ(__TavikActivateILVS(context.get(), &program, 2), 0);
  EXPECT_EQ(context->vertexPrograms.currentIl, &program);
  loaded.submit();
  auto outputs = loaded.run({{1, 2, 3, 4}, {0, 0, 0, 0.5f}});
  EXPECT_EQ(outputs[0], (chip::Vector{2, 6, 12, 20}));
  EXPECT_NEAR(outputs[1][0], 6 * 0.4794255f, 1e-4);
  EXPECT_EQ(loaded.chip.readRegister(REG_VERTEX_OUTPUT_0), 3u);

  // constantCount covers only the program's own constants, but the compiler's must be loaded too.
  program.constantCount = 5;
  program.constants[0][0] = std::bit_cast<std::uint32_t>(7.0f);
  std::ranges::fill(loaded.chip.vertex->constants, chip::Vector{});
  EXPECT_EQ(__TavikLoadILVSConstants(context.get(), &program), 0);
  loaded.submit();
  outputs = loaded.run({{1, 2, 3, 4}, {0, 0, 0, 0.5f}});
  EXPECT_EQ(outputs[0][0], 7);
  EXPECT_NEAR(outputs[1][0], 6 * 0.4794255f, 1e-4);
}

TEST_F(Loading, LongProgramsOverwriteTheNullProgram) {
  std::string text = "vertex|";
  for (int i = 0; i < 253; ++i) text += "add r0, r0, v0|";
  write(text + "mov pos0, r0|end");
  EXPECT_EQ(__TavikActivateILVS(context.get(), &program, 1), 0);
  EXPECT_FALSE(context->chipContext.programMemory.nullProgramLost);
  write(text + "add r0, r0, v0|mov pos0, r0|end");
  EXPECT_EQ(__TavikActivateILVS(context.get(), &program, 1), 0);
  EXPECT_TRUE(context->chipContext.programMemory.nullProgramLost);
}

TEST_F(Loading, RefusesProgramsThatTheChipCannotRun) {
  write("vertex|ifc.lt v0, v1|mov pos0, v0|endif|end");
  EXPECT_EQ(__TavikActivateILVS(context.get(), &program, 2), 1);
  EXPECT_TRUE(program.failed);
  EXPECT_EQ(__TavikActivateILVS(context.get(), &program, 2), 1);
  EXPECT_EQ(context->chipContext.commands.write, context->chipContext.commands.begin);
}

}  // namespace
