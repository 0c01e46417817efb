#include <gtest/gtest.h>

#include "client/shaders/vertex/shader_variant.h"
#include "client/testing/test_context.h"
#include "client/vertex/software_vertex.h"

namespace {

TEST(VertexShaderOnTheProcessor, ReadsAndWritesTheVertex) {
  TestContext context;
  constexpr std::uint32_t position = pvsSource(PVS_SRC_INPUT, 0), own = pvsSource(PVS_SRC_INPUT, 5);
  PvsInstruction code[] = {
      pvsOp2(PVS_ADD, PVS_DST_OUTPUT, 0, 15, position, pvsSource(PVS_SRC_TEMP, 0)),
      pvsMove(PVS_DST_OUTPUT, 1, 15, own),
      pvsMove(PVS_DST_OUTPUT, 2, 15, pvsSource(PVS_SRC_INPUT, 3)),
      pvsMove(PVS_DST_TEMP, 0, 1, pvsSource(PVS_SRC_CONSTANT, 1)),
      pvsMove(PVS_DST_INPUT, 5, 15, position),
  };
  PvsVector temporaries[pvsTemporaries] = {}, values[22] = {}, constants[2] = {{}, {{7, 0, 0, 0}}};
  values[5] = {{0.25f, 0.5f, 0.75f, 1}};
  VertexShaderVariant variant = {};
  variant.code = code;
  variant.instructionCount = std::size(code);
  variant.reads[SHADER_POSITION] = variant.reads[SHADER_FOG_COORD] = variant.reads[SHADER_BACK_SHININESS] = true;
  variant.inputRegister[SHADER_FOG_COORD] = 3;
  variant.outputSlot[SHADER_OUT_COLOR] = 1;
  variant.outputSlot[SHADER_OUT_TEXCOORD + 4] = 2;
  variant.writes = 1u << SHADER_OUT_POSITION | 1u << SHADER_OUT_COLOR | 1u << (SHADER_OUT_TEXCOORD + 4);
  variant.temporaries = temporaries;
  variant.inputs = values;
  variant.inputCount = 22;
  variant.constants = constants;
  variant.constantCapacity = 2;

  SoftwareVertex vertex = {};
  vertex.obj[0] = 2;
  vertex.fogCoord = 3;
  context->attribs.lighting.back.shininess = 9;
  copyShaderInputs(context.get(), variant, vertex);
  runShaderVariant(context.get(), variant, vertex);
  EXPECT_EQ(vertex.clip[0], 2);
  EXPECT_EQ(vertex.frontColor[2], 0.75f);
  EXPECT_EQ(vertex.texture[4][1], 3);
  EXPECT_EQ(vertex.texture[4][3], 9);
  runShaderVariant(context.get(), variant, vertex);
  EXPECT_EQ(vertex.clip[0], 9);            // temporaries last
  EXPECT_EQ(vertex.frontColor[2], 0.75f);  // what the program writes into its inputs does not

  // An operation that does not exist ends the run, and the vertex keeps what it has.
  vertex.obj[0] = 100;
  code[4].word[0] = 77;
  runShaderVariant(context.get(), variant, vertex);
  EXPECT_EQ(vertex.clip[0], 9);
  context->imports.free(vertex.extra);
}

}  // namespace
