#define GL_GLEXT_PROTOTYPES
#include <gtest/gtest.h>

#include "client/shaders/arb/program_context.h"
#include "client/shaders/arb/vertex_text.h"
#include "client/shaders/vertex_programs/arb_vertex_program.h"

namespace {

std::vector<VertexShaderInstruction> shortened(const ProgramContext& context, const std::string& body) {
  const PPStreamBlock block = __glParseVertexProgramString(
      context.get(), "!!ARBvp1.0\nTEMP t, u; ADDRESS A; PARAM p[] = { program.env[0..3] };" + body + "END");
  VertexProgramObject program = {};
  EXPECT_FALSE(block.empty()) << body;
  EXPECT_TRUE(!block.empty() && glrZOXVPConvertProgram(context.get(), block, program)) << body;
  __glVertexShaderGenericOptimizeProgram(context.get(), *program.shader);
  return program.shader->instructions;
}

TEST(GenericOptimiser, RemovesDeadCodeAndFusesProducts) {
  const std::pair<const char*, std::size_t> cases[] = {
      {"MOV t, vertex.color; MOV result.color, 1;", 1},
      {"MOV t, vertex.color; MOV u, t; MOV result.color, 1;", 1},
      {"MOV t, vertex.color; MOV t.yzw, 1; MOV result.color, t.x;", 2},
      {"MOV t.x, vertex.color; MOV t, 1; MOV result.color, t;", 2},
      {"MOV result.color.xyz, 1; MOV result.color, vertex.color;", 1},
      {"MOV result.color, vertex.color; MOV result.color.xyz, 1;", 2},
      {"ARL A.x, vertex.color.x; MOV result.color, p[1];", 1},
      {"ARL A.x, vertex.color.x; MOV result.color, p[A.x];", 2},
      {"MOV t, vertex.color; DP3 result.color, t, 1; MOV t.w, 1;", 2},
      // Products and their sums
      {"MUL t, vertex.color, 2; ADD result.color, t, vertex.normal;", 1},
      {"MUL t, vertex.color, 2; ADD result.color, t, t;", 2},
      {"MUL t, vertex.color, 2; ADD result.color, t, 1; MOV result.texcoord, t;", 3},
      {"MOV u, 3; MUL t, vertex.color, u; MOV u, 1; ADD result.color, t, u;", 4},
      {"ARL A.x, vertex.color.x; MUL t, p[A.x], 2; ARL A.x, vertex.color.y; ADD result.color, t, p[A.x];", 4},
  };
  const ProgramContext context;
  for (const auto& [body, left] : cases) EXPECT_EQ(shortened(context, body).size(), left) << body;
}

TEST(GenericOptimiser, CombinesSwizzlesAndNegation) {
  const ProgramContext context;
  const auto code = shortened(context, "MUL t, vertex.color.wzyx, -vertex.normal; ADD result.color, 1, -t.yxzw;");
  ASSERT_EQ(code.size(), 1u);
  EXPECT_EQ(code[0].op, GLenum{GL_OP_MADD_EXT});
  EXPECT_EQ(code[0].source[0].select, 0x89BAu);
  EXPECT_EQ(code[0].source[1].select, 0xBA89u);
}

TEST(GenericOptimiser, FusesModelviewAndProjection) {
  const ProgramContext context;
  const VertexShaderObject& object = *shaderState(context.get()).bound;
  for (const bool readsBetween : {false, true}) {
    glBeginVertexShaderEXT();
    const GLuint vertex = glBindParameterEXT(GL_CURRENT_VERTEX_EXT), eye = glBindParameterEXT(GL_MODELVIEW_MATRIX),
                 clip = glBindParameterEXT(GL_PROJECTION_MATRIX),
                 t = glGenSymbolsEXT(GL_VECTOR_EXT, GL_LOCAL_EXT, GL_FULL_RANGE_EXT, 1);
    glShaderOp2EXT(GL_OP_MULTIPLY_MATRIX_EXT, t, eye, vertex);
    if (readsBetween) glShaderOp1EXT(GL_OP_MOV_EXT, GL_OUTPUT_COLOR0_EXT, t);
    glShaderOp2EXT(GL_OP_MULTIPLY_MATRIX_EXT, GL_OUTPUT_VERTEX_EXT, clip, t);
    glEndVertexShaderEXT();
    EXPECT_EQ(context.error(), GLenum{GL_NO_ERROR});
    ASSERT_EQ(object.instructions.size(), readsBetween ? 3u : 1u);
    EXPECT_EQ(object.instructions[0].source[0].symbol->code,
              readsBetween ? GLenum{GL_MODELVIEW_MATRIX} : GLenum{GL_MVP_MATRIX_EXT});
  }
}

}  // namespace
