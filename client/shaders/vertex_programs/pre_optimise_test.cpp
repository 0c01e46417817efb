#include <gtest/gtest.h>

#include "client/context/chip/program_routines.h"
#include "client/shaders/arb/program_context.h"
#include "client/shaders/arb/vertex_text.h"
#include "client/shaders/vertex_programs/arb_vertex_program.h"

// `left`: number of instructions after optimisation.
TEST(PreOptimiser, RemovesCopiesAndDeadWrites) {
  const struct {
    const char* text;
    std::size_t left;
  } cases[] = {
      {"MOV t, vertex.color; MUL result.color, t, 2;", 1},
      {"MUL t, vertex.color, 2; MOV result.color, t;", 1},
      {"MUL t, vertex.color, 2; MOV result.color, t; MOV result.texcoord, t;", 3},
      {"MOV t, vertex.color; MOV t.x, vertex.normal; MUL result.color, t, 2;", 3},
      {"MOV t, {9, 0, 1, 9}; MOV t.xw, vertex.color; MUL result.color, t, 2;", 1},
      {"MOV t, {9, 5, 1, 9}; MOV t.xw, vertex.color; MUL result.color, t, 2;", 3},
      {"MOV t, vertex.color; ADD t, vertex.normal, 1; MUL result.color, t, 2;", 2},
      {"MUL t, vertex.color, 2; ADD u, t, 1; MOV t, u; MUL result.color, t, t;", 3},
      {"MUL t, vertex.color, 2; MOV u, t; ADD t, t, 1; MUL result.color, t, u;", 4},
      {"DP3 t.x, vertex.color, 2; DP3 t.y, vertex.normal, 2; MOV result.color.xy, t; MOV result.color.zw, 1;", 3},
  };
  ProgramContext context;
  ContextRecord* ctx = context.get();
  for (const auto& c : cases) {
    const std::string text = "!!ARBvp1.0\nTEMP t, u;" + std::string(c.text) + "END";
    const PPStreamBlock block = __glParseVertexProgramString(ctx, text);
    ASSERT_FALSE(block.empty()) << c.text;
    VertexProgramObject program = {};
    ASSERT_TRUE(glrZOXVPConvertProgram(ctx, block, program));
    __ZOXTCLVSPreOptimizeProgram(ctx, program.shader.get());
    EXPECT_EQ(program.shader->instructions.size(), c.left) << c.text;
  }
}
