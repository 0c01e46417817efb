#include "client/shaders/fragment/driver_programs/known_shaders.h"

#include <gtest/gtest.h>

#include <vector>

#include "client/context/entry/drawable.h"
#include "client/context/shaders/program_table.h"
#include "client/testing/test_context.h"

namespace {

std::vector<NeutralInstruction> knownProgram() {
  std::vector<NeutralInstruction> code(29);
  code[0].header = {.capacity = 29,
                    .count = 28,
                    .statsValid = 1,
                    .indirections = 2,
                    .inputCount = 7,
                    .texCount = 7,
                    .aluCount = 14,
                    .aluSlots = 14,
                    .maxTemp = 8,
                    .maxConst = 3,
                    .cost = 14};
  constexpr std::uint16_t setRegisters[] = {0, 7, 5, 6, 4, 3, 2};
  for (std::uint8_t i = 0; i < 7; ++i)
    code[i + 1u].input = {.kind = NEUTRAL_INPUT,
                          .routeTexDest = setRegisters[i],
                          .routeTexSet = i,
                          .routeTexEnable = 1,
                          .routeTexDeadMask = 8,
                          .routeColorDeadMask = 15};
  code[1].input.routeColorMode = code[1].input.routeColorDest = 1;
  code[1].input.routeColorDeadMask = 0;
  const auto sample = [&](unsigned slot, std::uint8_t unit, std::uint8_t op) {
    code[slot].tex = {.kind = NEUTRAL_TEXTURE, .texDst = 8, .texCoord = 7, .texUnit = unit, .texOp = op};
  };
  sample(8, 1, 1), sample(9, 3, 3), sample(10, 0, 1), sample(11, 4, 1);
  sample(21, 6, 1), sample(22, 2, 3), sample(23, 5, 1);
  code[8].tex.texNoWrite = 12;
  code[8].tex.beginsPhase = code[21].tex.beginsPhase = 1;
  for (unsigned slot : {12, 13, 14, 15, 16, 17, 18, 19, 20, 24, 25, 26, 27, 28}) code[slot].kind = NEUTRAL_ALU;
  NeutralAlu& last = code[28].alu;
  last.rgbOutMask = 7;
  last.alphaOut = last.rgbSrc[1] = last.alphaSrc[1] = 1;
  last.rgbArg[2] = NEUTRAL_RGB_ZERO;
  last.alphaArg[2] = NEUTRAL_ALPHA_ZERO;
  return code;
}

TEST(KnownShaders, AreRecognisedDespiteWildcards) {
  auto code = knownProgram();
  EXPECT_TRUE(__TavikCompareKnownShader(code.data()));
  code[10].tex.texUnit = 9;  // a wildcard
  code[13].alu.rgbOp = NEUTRAL_RGB_DP3;
  EXPECT_TRUE(__TavikCompareKnownShader(code.data()));
  code[9].tex.texOp = NEUTRAL_TEX_SAMPLE;
  EXPECT_FALSE(__TavikCompareKnownShader(code.data()));
  code = knownProgram();
  code[0].header.capacity = 30;
  EXPECT_FALSE(__TavikCompareKnownShader(code.data()));
}

TEST(KnownShaders, MarkTheBoundProgramIfEnabled) {
  WholeContext context;
  GLDrawable drawable = {};
  context->entry.draw = &drawable;
  const bool& mark = context->arbPrograms.currentFragment->fragment->known;
  auto code = knownProgram();
  EXPECT_FALSE(__TavikDetectKnownShaders(context.get(), code.data()));
  EXPECT_FALSE(mark);
  drawable.options.knownShaders = true;
  EXPECT_TRUE(__TavikDetectKnownShaders(context.get(), code.data()));
  EXPECT_TRUE(mark);
  code[28].kind = NEUTRAL_TEXTURE;
  EXPECT_FALSE(__TavikDetectKnownShaders(context.get(), code.data()));
  EXPECT_FALSE(mark);
  context->entry.draw = nullptr;
}

}  // namespace
