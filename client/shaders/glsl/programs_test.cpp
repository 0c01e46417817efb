// Whole programs: compiled, linked and run by the interpreter.
#include <gtest/gtest.h>

#include "client/shaders/glsl/test_program.h"
#include "client/shaders/il/text.h"

namespace {

using Vec4 = TestProgram::Vec4;

TEST(Programs, BothStages) {
  TestProgram p;
  ASSERT_TRUE(p.compile(SH_VERTEX, "void main() { gl_Position = ftransform(); gl_FrontColor = gl_Color; }")) << p.log;
  ASSERT_TRUE(p.compile(SH_FRAGMENT, "void main() { gl_FragColor = gl_Color; }")) << p.log;
  ASSERT_TRUE(p.link()) << p.log;
  p.uniforms["gl_ModelViewProjectionMatrix"] = {2, 0, 0, 0, 0, 3, 0, 0, 0, 0, 4, 0, 5, 6, 7, 1};
  p.attributes["gl_Vertex"] = {1, 1, 1, 1};
  p.attributes["gl_Color"] = {0.25f, 0.5f, 0.75f, 1};
  ASSERT_EQ(p.run(SH_VERTEX), IL_FAULT_NONE);
  EXPECT_EQ(p.value(p.machine->position.registers[0]), (Vec4{7, 9, 11, 1}));
  EXPECT_EQ(p.value(p.machine->colours.registers[0]), (Vec4{0.25f, 0.5f, 0.75f, 1}));
  EXPECT_EQ(ilDisassemble(p.code(SH_FRAGMENT)), "fragment\ndcl#1ff col0\nmov r0, col0\nmov out0, r0\nend\n");
}

}  // namespace
