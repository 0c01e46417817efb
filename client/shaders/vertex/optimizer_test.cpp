// What the optimiser makes of single programs. That it keeps their meaning is lockstep_test.cpp's business.
#include "client/shaders/vertex/optimizer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace {

using Program = std::vector<PvsInstruction>;
constexpr std::uint32_t input0 = pvsSource(PVS_SRC_INPUT, 0), constant0 = pvsSource(PVS_SRC_CONSTANT, 0);
constexpr std::uint32_t t(std::uint32_t index, std::uint32_t selects = pvsXyzw) {
  return pvsSource(PVS_SRC_TEMP, index, selects);
}

struct Optimized {
  int result;
  Program code;
  std::uint32_t position = 0, lastInput = 0, temporaries = 0;
};

Optimized optimize(const Program& program, std::uint32_t flags = 0x460) {
  PvsOptimizerRecord* const record = PvsOptCreate([](std::size_t size) { return std::calloc(1, size); }, std::free);
  Optimized o;
  o.code.resize(2 * program.size() + 1);
  std::uint32_t count = 0;
  record->flags = flags;
  record->input = program.data();
  record->inputCount = static_cast<std::uint32_t>(program.size());
  record->output = o.code.data();
  record->outputCapacity = static_cast<std::uint32_t>(o.code.size());
  record->outputCount = &count;
  record->positionIndex = &o.position;
  record->inputReadIndex = &o.lastInput;
  record->temporariesCount = &o.temporaries;
  o.result = PvsOptimize(record);
  o.code.resize(count);
  PvsOptDestroy(record);
  return o;
}

TEST(PvsOptimizer, RefusesWhatItCannotHold) {
  const PvsInstruction move = pvsMove(PVS_DST_OUTPUT, 0, 15, input0);
  EXPECT_EQ(optimize({}).result, PVS_OPT_EMPTY);
  EXPECT_EQ(optimize(Program(2048, move)).result, PVS_OPT_OK);
  EXPECT_EQ(optimize(Program(2049, move)).result, PVS_OPT_TOO_LONG);
  PvsInstruction dual = pvsMove(PVS_DST_OUTPUT, 1, 15, input0);
  dual.word[0] |= pvsDual;
  EXPECT_EQ(optimize(Program(1500, dual)).result, PVS_OPT_TOO_LONG);
  EXPECT_EQ(optimize({pvsMove(PVS_DST_OUTPUT, 127, 15, input0)}).result, PVS_OPT_OUTPUT_NUMBER);
}

TEST(PvsOptimizer, DropsWhatNobodyNeeds) {
  const Optimized o = optimize({
      pvsMove(PVS_DST_TEMP, 0, 15, input0),
      pvsMove(PVS_DST_TEMP, 1, 15, constant0),  // for nobody
      pvsMove(PVS_DST_OUTPUT, 1, 15, t(0, pvsReplicate(PVS_X))),
      pvsMove(PVS_DST_OUTPUT, 1, 2, constant0),  // takes y over
      pvsMove(PVS_DST_OUTPUT, 0, 15, input0),
  });
  ASSERT_EQ(o.result, PVS_OPT_OK);
  ASSERT_EQ(o.code.size(), 4u);
  const auto writes = [&](std::uint32_t type, std::uint32_t index, std::uint32_t mask) {
    return std::ranges::count_if(o.code, [&](const PvsInstruction& i) {
      return pvsDestinationType(i.word[0]) == type && pvsDestinationIndex(i.word[0]) == index &&
             pvsWriteMask(i.word[0]) == mask;
    });
  };
  EXPECT_EQ(writes(PVS_DST_TEMP, 0, 1), 1);
  EXPECT_EQ(writes(PVS_DST_OUTPUT, 1, 13), 1);
  EXPECT_EQ(writes(PVS_DST_OUTPUT, 1, 2), 1);
  EXPECT_EQ(o.temporaries, 1u);
  EXPECT_TRUE(pvsWritesPosition(o.code[o.position]));
}

TEST(PvsOptimizer, KnowsConstantResults) {
  // The w of lighting coefficients is 1.0: nothing is left to compute.
  const Optimized o = optimize({pvsOp1(PVS_LIGHT_COEFF_DX, PVS_DST_TEMP, 0, 15, input0),
                                pvsMove(PVS_DST_OUTPUT, 0, 15, t(0, pvsReplicate(PVS_W)))});
  ASSERT_EQ(o.code.size(), 1u);
  EXPECT_EQ(pvsSourceSelects(o.code[0].word[1]), pvsOnes);
}

TEST(PvsOptimizer, PairsScalarsWithVectors) {
  const Program program = {
      pvsOp1(PVS_RECIP_FF, PVS_DST_TEMP, 0, 1, input0),
      pvsOp2(PVS_ADD, PVS_DST_TEMP, 1, 15, input0, constant0),
      pvsOp2(PVS_MULTIPLY, PVS_DST_OUTPUT, 0, 15, t(1), t(0, pvsReplicate(PVS_X))),
  };
  EXPECT_EQ(optimize(program).code.size(), 2u);
  EXPECT_EQ(optimize(program, PVS_OPT_DUAL_ENCODING).code.size(), 3u);
  // Two constants do not fit into one instruction.
  Program twoConstants = program;
  twoConstants[0] = pvsOp1(PVS_RECIP_FF, PVS_DST_TEMP, 0, 1, pvsSource(PVS_SRC_CONSTANT, 5));
  EXPECT_EQ(optimize(twoConstants).code.size(), 3u);
}

TEST(PvsOptimizer, GivesWideProgramsMoreRegisters) {
  // Twenty products that all live until the last is there.
  Program program;
  for (std::uint32_t i = 0; i < 20; ++i)
    program.push_back(pvsOp2(PVS_MULTIPLY, PVS_DST_TEMP, i, 15, input0, i ? t(i - 1) : constant0));
  program.push_back(pvsMove(PVS_DST_TEMP, 20, 15, t(19)));
  for (std::uint32_t i = 0; i < 20; ++i)
    program.push_back(pvsOp3(PVS_MULTIPLY_ADD, PVS_DST_TEMP, 20, 15, t(20), t(i), t(20)));
  program.push_back(pvsMove(PVS_DST_OUTPUT, 0, 15, t(20)));
  const Optimized o = optimize(program);
  ASSERT_EQ(o.result, PVS_OPT_OK);
  EXPECT_GE(o.temporaries, 19u);
  EXPECT_LE(o.temporaries, 24u);
}

TEST(PvsOptimizer, ThreeTemporariesTakeTheLongForm) {
  const Optimized o = optimize({
      pvsOp2(PVS_ADD, PVS_DST_TEMP, 0, 15, input0, constant0),
      pvsOp2(PVS_MULTIPLY, PVS_DST_TEMP, 1, 15, input0, constant0),
      pvsOp2(PVS_MAXIMUM, PVS_DST_TEMP, 2, 15, input0, constant0),
      pvsOp3(PVS_MULTIPLY_ADD, PVS_DST_OUTPUT, 0, 15, t(0), t(1), t(2)),
  });
  ASSERT_EQ(o.code.size(), 4u);
  EXPECT_EQ(pvsOperationOf(o.code[3].word[0]), PVS_MACRO_MULTIPLY_ADD);
}

// Each instruction reads the one before in every source: ways to the end double with each.
TEST(PvsOptimizer, ManyWaysAreOneWalk) {
  Program program = {pvsMove(PVS_DST_TEMP, 0, 15, input0)};
  for (int i = 0; i < 200; ++i) program.push_back(pvsOp2(PVS_ADD, PVS_DST_TEMP, 0, 15, t(0), t(0)));
  program.push_back(pvsMove(PVS_DST_OUTPUT, 0, 15, t(0)));
  EXPECT_EQ(optimize(program).result, PVS_OPT_OK);
}

}  // namespace
