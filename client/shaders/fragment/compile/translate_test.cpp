// Which programs the translator rejects, with which code, and that invalid tokens do not crash it.
#include <gtest/gtest.h>

#include <random>

#include "client/shaders/fragment/optimiser/lockstep.h"
#include "client/shaders/il/text.h"
#include "client/testing/test_context.h"

namespace {

std::string repeated(const std::string& text, int times) {
  std::string result;
  while (times--) result += text;
  return result;
}

struct Refusal {
  std::string program;
  FSResult tavik;
  FSResult ferron = tavik, quisk = tavik;
};

const std::string t0 = "fragment|dcl#1ff t0|dclsampler#a00|", result = "mov out0, r0|end";

const std::string nineSamples = [] {
  std::string samples, sum;
  for (int i = 1; i < 10; ++i) {
    const std::string r = "r" + std::to_string(i);
    samples += "tex " + r + ", t0|";
    sum += "add r0, r0, " + r + "|";
  }
  return samples + sum;
}();

// Sixty registers, of which two are live at any time
const std::string manyRegisters = [] {
  std::string text = "mov r0, t0|";
  for (int i = 1; i < 60; ++i) {
    const std::string r = "r" + std::to_string(i), before = "r" + std::to_string(i - 1);
    text += "mad " + r + ", " + before + ", t0, c0|";
  }
  return text;
}();

const Refusal refusals[] = {
    {t0 + "mov out0, t0|end", FS_OK},
    {"header 101 10102|mov out0, c0|end", FS_MALFORMED},
    {"header 2 10102|mov out0, c0|end", FS_UNSUPPORTED},
    {"vertex|mov out0, c0|end", FS_UNSUPPORTED},
    {"header 1 4010102|mov out0, c0|end", FS_MALFORMED},
    {"fragment|mov out0, c0", FS_MALFORMED},           // no end
    {"fragment|mov r0, c0|end", FS_MALFORMED},         // no output
    {"fragment|mov#2000 out0, c0|end", FS_MALFORMED},  // invalid control bit
    {"fragment|data 1 2|mov out0, c0|end", FS_UNSUPPORTED},
    {"fragment|if c0|mov out0, c0|endif|end", FS_UNSUPPORTED},
    {"fragment|mov out0, t0|end", FS_MALFORMED},  // not declared
    {"fragment|dcl#1ff t0|dcl#1ff t0|mov out0, t0|end", FS_MALFORMED},
    {"fragment|mov r0, c0|dcl#1ff t0|mov out0, t0|end", FS_MALFORMED},
    {"fragment|comment 1234|dcl#1ff t0|mov out0, t0|end", FS_OK},
    {"fragment|dcl#1ff t8|mov out0, c0|end", FS_INPUTS},
    {t0 + "mov out0, t8|end", FS_INPUTS},
    {"fragment|dcl#1ff t0|dcl#1ff t1|dcl#1ff t2|dcl#1ff t3|dcl#1ff t4|dcl#1ff t5|dcl#1ff t6|dcl#1ff t7|dcl#1ff g0|"
     "mov out0, g0|end",
     FS_INPUTS},
    {"fragment|mov out0, c1087|end", FS_OK},  // constants get the next free slot, whatever their number
    {"fragment|mov out0, c1088|end", FS_CONSTANTS},
    {"fragment|def c1, 1, 2, 3, 4|def c1, 1, 2, 3, 4|mov out0, c1|end", FS_MALFORMED},
    {"fragment|mmul out0, c0, c1085|end", FS_CONSTANTS},
    {"fragment|mov out0, r40000|end", FS_TEMPORARIES},
    {"fragment|add out0, c0, c1^#800000|end", FS_MALFORMED},
    {t0 + "tex out0, t0^#800000|end", FS_UNSUPPORTED},
    {t0 + "tex#10 out0, t0|end", FS_SAMPLER},
    {t0 + "tex#1 out0, t0|end", FS_MALFORMED},  // not declared
    {"fragment|mov out0^#e00, c0|end", FS_MALFORMED},
    {"fragment|op80 out0, c0|end", FS_MALFORMED},
    {"fragment|mmul#1 out0, c0, c1|end", FS_UNSUPPORTED},
    // Limits of the chips; every instruction contributes to the result
    {t0 + "tex r0, t0|" + repeated("tex r0, r0|", 4) + result, FS_INDIRECTIONS, FS_INDIRECTIONS, FS_OK},
    {t0 + repeated("tex r1, t0|add r0, r0, r1|", 9) + result, FS_OK},  // one level is enough
    {t0 + repeated(nineSamples, 4) + result, FS_TEXTURE_INSTRUCTIONS, FS_OK, FS_OK},
    {t0 + repeated("mad r0, r0, t0, c0|", 65) + result, FS_ALU_INSTRUCTIONS, FS_OK, FS_OK},
    {t0 + repeated("mad r0, r0, t0, c0|", 520) + result, FS_ALU_INSTRUCTIONS, FS_ALU_INSTRUCTIONS, FS_INSTRUCTIONS},
    {t0 + manyRegisters + "mov out0, r59|end", FS_OK},
    {t0 + repeated("mad r1, r0, t0, c0|", 100) + "mov r0, t0|" + result, FS_OK},  // the others are dead code
    {"fragment|mov out0, c40|mov out1, c0|end", FS_OK},
    // Exceeds the translator's own program size
    {t0 + repeated("tex r0, t0.yxzw|", 4100) + result, FS_ALU_INSTRUCTIONS},
};

TEST(FragmentTranslator, RejectsProgramsWithTheRightCode) {
  TestContext context;
  LockstepTextures textures(context.get());
  context->fragmentPrograms.optimiserFlags = 0;
  for (const Refusal& r : refusals) {
    SCOPED_TRACE(r.program.substr(0, 100));
    const auto tokens = ilAssemble(r.program);
    EXPECT_EQ(TranslatedProgram(context.get(), tokens, chip::Generation::tavik).result, r.tavik);
    EXPECT_EQ(TranslatedProgram(context.get(), tokens, chip::Generation::ferron).result, r.ferron);
    EXPECT_EQ(TranslatedProgram(context.get(), tokens, chip::Generation::quisk).result, r.quisk);
  }
}

TEST(FragmentTranslator, RejectedProgramsLeaveNoMicrocode) {
  TestContext context;
  const auto program = ilAssemble(t0 + repeated("mad r0, r0, t0, c0|", 65) + result);
  TranslatedProgram refused(context.get(), program, chip::Generation::tavik);
  ASSERT_EQ(refused.result, FS_ALU_INSTRUCTIONS);
  EXPECT_EQ(refused.layout().aluCount, 0u);
  EXPECT_EQ(refused.layout().tavik.rgb, nullptr);
}

// The chip supports few RGB swizzles. Any other costs one more pair, but no moves.
TEST(FragmentTranslator, SplitsOperationsWithUnsupportedSwizzles) {
  TestContext context;
  context->fragmentPrograms.optimiserFlags = 0;
  const auto program = ilAssemble("fragment|dcl#1ff t0|dcl#1ff t1|add out0, t0, t1.xx00|end");
  const FragmentInputs inputs = {.texCoords = {{{0.1f, 0.2f, 0.3f, 0.4f}, {0.5f, 0.25f, 2, 1}}}};
  TranslatedProgram translated(context.get(), program, chip::Generation::tavik);
  EXPECT_EQ(translated.layout().aluCount, 2u);
  EXPECT_EQ(difference(interpret(context.get(), program, inputs), translated.runOnChip(inputs), 1e-3), "");
}

// If the second compiler writes nothing, the program is translated as usual.
TEST(FragmentTranslator, TranslatesIfTheSecondCompilerDoesNot) {
  TestContext context;
  const auto program = ilAssemble("fragment|dcl#1ff t0|dcl#1ff t1|mul r0, t0, t1|add out0, r0, t0|end");
  for (const auto generation : {chip::Generation::tavik, chip::Generation::quisk}) {
    const FragmentInputs inputs = {.texCoords = {{{1, 2, 3, 4}, {0.5f, 0.25f, 2, 1}}}};
    TranslatedProgram translated(context.get(), program, generation, 0, 1);
    EXPECT_EQ(difference(interpret(context.get(), program, inputs), translated.runOnChip(inputs), 1e-3), "");
  }
}

TEST(FragmentTranslator, SurvivesInvalidTokens) {
  TestContext context;
  LockstepTextures textures(context.get());
  const auto whole = ilAssemble(
      "fragment|dcl#1ff t0|dcl#1ff g1|dcl#3ff wpos0|dclsampler#a00|dclsampler#1203|def c3, 1, 2, 3, 4|comment 1 2 3|"
      "tex r0, t0.yxzw|tex#3 r1, g1^div3|texlod r2, r0, c3.x|kill -r1.x-yzw|transpose r3, r0|mmul r0, r0, c4|"
      "lrp out0, r0^bias^x2, c1, -r4.x^sgn|select.gt r1.xy01^x2, r0, c0, wpos0|sincos r2, r1.x|det out1, c2|end");
  std::mt19937 random(5);
  for (int run = 0; run < 3000; ++run) {
    std::vector<std::uint32_t> broken = whole;
    for (auto changes = random() % 4; changes--;) {
      std::uint32_t& token = broken[random() % broken.size()];
      token = random() % 2 ? static_cast<std::uint32_t>(random()) : token ^ 1u << random() % 32;
    }
    if (random() % 2) broken.resize(random() % broken.size());
    broken.shrink_to_fit();
    for (const auto generation : {chip::Generation::tavik, chip::Generation::quisk}) {
      const FSResult found = TranslatedProgram(context.get(), broken, generation).result;
      EXPECT_LE(found, FS_INSTRUCTIONS);
    }
  }
}

}  // namespace
