#include <gtest/gtest.h>

#include "client/shaders/il/text.h"
#include "client/shaders/vertex/compiled_program.h"
#include "client/shaders/vertex/il_program.h"
#include "client/testing/test_context.h"

namespace {

class Compiling : public ::testing::Test {
 protected:
  ~Compiling() override {
    __TavikReleaseILVS(context.get(), &program);
    ilRelease(program.stream, context.get());
  }
  void write(const char* text) {
    ilRelease(program.stream, context.get());
    for (const std::uint32_t token : ilAssemble(text)) ilAppend(program.stream, context.get(), token);
  }

  TestContext context;
  ILVertexProgram program = {};
};

TEST_F(Compiling, FillsControlWords) {
  write("vertex|mov r0, v1|mov pos0, v0|mov col0, c1|mov t0, r0|end");
  ASSERT_EQ(__TavikCompileILVS(context.get(), &program), 0);
  EXPECT_EQ(program.compiledProgram->codeControl0, 1u << 10 | 3u << 20);
  EXPECT_EQ(program.compiledProgram->codeControl1, 1u);
  EXPECT_EQ(program.constantCount, 2u);
  EXPECT_TRUE(program.compiled);
}

// Constants that are only read through an address, and the later rows of a matrix, are part of the program too.
TEST_F(Compiling, KeepsEveryConstant) {
  write("vertex|mova a0.x, v1|mov pos0, c0[a0.x]|atan t0, v1|def c9, 1, 2, 3, 4|mov t1, c9|end");
  program.constantCount = 6;
  ASSERT_EQ(__TavikCompileILVS(context.get(), &program), 0);
  EXPECT_EQ(program.constantCount, 10u);
  EXPECT_EQ(program.constants[9][1], std::bit_cast<std::uint32_t>(2.0f));
  EXPECT_EQ(program.constants[6][3], std::bit_cast<std::uint32_t>(1.0f));  // the translator's, after the reserved ones
  write("vertex|mmul pos0, v0, c3|end");
  program.constantCount = 0;
  ASSERT_EQ(__TavikCompileILVS(context.get(), &program), 0);
  EXPECT_EQ(program.constantCount, 7u);
}

TEST_F(Compiling, FailureLeavesNoProgram) {
  write("vertex|mov pos0, v0|end");
  ASSERT_EQ(__TavikCompileILVS(context.get(), &program), 0);
  for (const char* text :
       {"vertex|ifc.lt v0, v1|endif|end", "vertex|def i0, 2, 0, 0, 0|loop i0|add r0, r0, v0|endloop|end"}) {
    write(text);
    EXPECT_EQ(__TavikCompileILVS(context.get(), &program), VS_UNSUPPORTED);
    EXPECT_FALSE(program.compiled);
    EXPECT_EQ(program.compiledProgram, nullptr);
  }
  write("vertex|mov pos0, v0|end");
  context->imports.malloc = [](std::size_t) -> void* { return nullptr; };
  EXPECT_NE(__TavikCompileILVS(context.get(), &program), 0);
}

}  // namespace
