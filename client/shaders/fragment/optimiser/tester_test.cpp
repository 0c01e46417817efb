#include "client/shaders/fragment/optimiser/tester.h"

#include <gtest/gtest.h>

#include <vector>

#include "client/shaders/fragment/optimiser/psopt.h"

namespace {

// One pair that applies `op` to the constant in slot 0 and writes the result to output 0.
std::vector<NeutralInstruction> alphaOperation(std::uint8_t op) {
  std::vector<NeutralInstruction> program(2);
  program[0].header.count = 1;
  NeutralAlu& pair = program[1].alu;
  pair.kind = NEUTRAL_ALU;
  pair.rgbSrc[0] = pair.alphaSrc[0] = neutralConstant;
  pair.rgbOp = NEUTRAL_RGB_REP;
  pair.alphaOp = op;
  pair.alphaArg[0] = NEUTRAL_ALPHA_W;
  pair.rgbOutMask = 7;
  pair.alphaOut = 1;
  return program;
}

struct Tested {
  TesterResult result = {};
  int ok;
  explicit Tested(const std::vector<NeutralInstruction>& program, float w = 0, std::size_t missing = 0) {
    static TesterState state;
    const KnownConstants constants = {1, {{0, 0, 0, w}}};
    ok = PSO2TesterRunShader(program.data(), &constants, 0, &result, &state, sizeof state - missing);
  }
};

TEST(Tester, SpecialValues) {
  EXPECT_EQ(Tested(alphaOperation(NEUTRAL_ALPHA_RCP)).result.output[0][1], 1e30);
  EXPECT_EQ(Tested(alphaOperation(NEUTRAL_ALPHA_RSQ), -4).result.output[0][3], 0.5);
  EXPECT_EQ(Tested(alphaOperation(NEUTRAL_ALPHA_LN2)).result.output[0][0], -1e38);
  EXPECT_EQ(Tested(alphaOperation(NEUTRAL_ALPHA_EX2), 3).result.output[0][0], 8);
}

TEST(Tester, RejectsInvalidPrograms) {
  EXPECT_FALSE(Tested(alphaOperation(4)).ok);
  EXPECT_FALSE(Tested(alphaOperation(NEUTRAL_ALPHA_RCP), 0, 1).ok);  // no room for its state
  auto program = alphaOperation(NEUTRAL_ALPHA_RCP);
  program[1].alu.alphaWrite = 1;
  program[1].alu.alphaDst = 2048;  // between the two banks
  EXPECT_FALSE(Tested(program).ok);
  program[1].alu.alphaDst = 10000;
  EXPECT_TRUE(Tested(program).ok);
}

TEST(Tester, ToleratesRoundingInSingleComponents) {
  TesterResult a = {}, b = {};
  for (auto& v : a.output) v[0] = v[1] = v[2] = v[3] = 2;
  b = a;
  EXPECT_TRUE(PSO2TesterCompareResults(&a, &b));
  b.output[1][2] = 2.000002;
  EXPECT_TRUE(PSO2TesterCompareResults(&a, &b));
  b.output[1][2] = 2.0002;
  EXPECT_FALSE(PSO2TesterCompareResults(&a, &b));
  for (double& v : b.output[1]) v = 2.000002;
  EXPECT_FALSE(PSO2TesterCompareResults(&a, &b));
}

}  // namespace
