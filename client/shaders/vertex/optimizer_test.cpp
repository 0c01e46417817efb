// Optimisation of single programs and of random vertex-engine code. lockstep_test.cpp optimises translated IL programs.
#include "client/shaders/vertex/optimizer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <random>
#include <vector>

#include "client/shaders/vertex/pvs_core.h"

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

// The record points straight into `o` and `program`, so it is destroyed before `o` is returned. A
// dual instruction can split into two, hence room for two per input; the extra one keeps the
// buffer non-empty for an empty program.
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

TEST(PvsOptimizer, RejectsInvalidSizes) {
  const PvsInstruction move = pvsMove(PVS_DST_OUTPUT, 0, 15, input0);
  EXPECT_EQ(optimize({}).result, PVS_OPT_EMPTY);
  EXPECT_EQ(optimize(Program(2048, move)).result, PVS_OPT_OK);
  EXPECT_EQ(optimize(Program(2049, move)).result, PVS_OPT_TOO_LONG);
  PvsInstruction dual = pvsMove(PVS_DST_OUTPUT, 1, 15, input0);
  // The flag turns word 3, the move's source of ones, into a scalar operation: its bits decode as
  // PVS_EXP_BASE2 into alternate temporary 1. Each instruction then counts as two nodes, and 1500
  // of them make 3000, over maxNodes.
  dual.word[0] |= pvsDual;
  EXPECT_EQ(optimize(Program(1500, dual)).result, PVS_OPT_TOO_LONG);
  EXPECT_EQ(optimize({pvsMove(PVS_DST_OUTPUT, 127, 15, input0)}).result, PVS_OPT_OUTPUT_NUMBER);
}

// Liveness goes by component. Temporary 0 is read only in x, so its mask shrinks from 15 to 1;
// output 1 loses y to the later move, and 15 without bit 1 is 13. Temporary 1 disappears.
TEST(PvsOptimizer, EliminatesDeadCode) {
  const Optimized o = optimize({
      pvsMove(PVS_DST_TEMP, 0, 15, input0),
      pvsMove(PVS_DST_TEMP, 1, 15, constant0),  // not read
      pvsMove(PVS_DST_OUTPUT, 1, 15, t(0, pvsReplicate(PVS_X))),
      pvsMove(PVS_DST_OUTPUT, 1, 2, constant0),  // overwrites y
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
  // Instructions may be reordered, so the position write is found through the reported index,
  // which refers to the optimised code.
  EXPECT_TRUE(pvsWritesPosition(o.code[o.position]));
}

TEST(PvsOptimizer, FoldsConstantResults) {
  // The w of lighting coefficients is 1.0: nothing is left to compute.
  const Optimized o = optimize({pvsOp1(PVS_LIGHT_COEFF_DX, PVS_DST_TEMP, 0, 15, input0),
                                pvsMove(PVS_DST_OUTPUT, 0, 15, t(0, pvsReplicate(PVS_W)))});
  ASSERT_EQ(o.code.size(), 1u);
  // Every lane of A selects the constant 1, so the register that the word names no longer matters.
  EXPECT_EQ(pvsSourceSelects(o.code[0].word[1]), pvsOnes);
}

// The reciprocal and the add do not depend on each other, so they can share one dual instruction,
// with the reciprocal in word 3. The multiply needs both results and has to follow: three
// instructions become two.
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

TEST(PvsOptimizer, UsesMoreTemporariesForWidePrograms) {
  // Twenty products that are all live until the last one is computed.
  Program program;
  for (std::uint32_t i = 0; i < 20; ++i)
    program.push_back(pvsOp2(PVS_MULTIPLY, PVS_DST_TEMP, i, 15, input0, i ? t(i - 1) : constant0));
  program.push_back(pvsMove(PVS_DST_TEMP, 20, 15, t(19)));
  // The sum starts from t19 and reads the products from t0 up, so none can be released before all
  // are computed. Each step names only two different temporaries, t20 and t(i), and so does not
  // need the macro form.
  for (std::uint32_t i = 0; i < 20; ++i)
    program.push_back(pvsOp3(PVS_MULTIPLY_ADD, PVS_DST_TEMP, 20, 15, t(20), t(i), t(20)));
  program.push_back(pvsMove(PVS_DST_OUTPUT, 0, 15, t(20)));
  const Optimized o = optimize(program);
  ASSERT_EQ(o.result, PVS_OPT_OK);
  EXPECT_GE(o.temporaries, 19u);
  EXPECT_LE(o.temporaries, 24u);
}

TEST(PvsOptimizer, ThreeTemporariesNeedTheMacroForm) {
  const Optimized o = optimize({
      pvsOp2(PVS_ADD, PVS_DST_TEMP, 0, 15, input0, constant0),
      pvsOp2(PVS_MULTIPLY, PVS_DST_TEMP, 1, 15, input0, constant0),
      pvsOp2(PVS_MAXIMUM, PVS_DST_TEMP, 2, 15, input0, constant0),
      pvsOp3(PVS_MULTIPLY_ADD, PVS_DST_OUTPUT, 0, 15, t(0), t(1), t(2)),
  });
  ASSERT_EQ(o.code.size(), 4u);
  // The multiply-add depends on the other three, so it comes last in whatever order they are
  // issued.
  EXPECT_EQ(pvsOperationOf(o.code[3].word[0]), PVS_MACRO_MULTIPLY_ADD);
}

// Each instruction reads the result of the one before twice: the number of paths to the end doubles each time.
TEST(PvsOptimizer, ManyPathsTakeLinearTime) {
  Program program = {pvsMove(PVS_DST_TEMP, 0, 15, input0)};
  // 200 steps make 2^200 paths. An analysis that followed each path separately would not finish,
  // so getting a result at all is the check.
  for (int i = 0; i < 200; ++i) program.push_back(pvsOp2(PVS_ADD, PVS_DST_TEMP, 0, 15, t(0), t(0)));
  program.push_back(pvsMove(PVS_DST_OUTPUT, 0, 15, t(0)));
  EXPECT_EQ(optimize(program).result, PVS_OPT_OK);
}

// Random vertex-engine code with everything that instructions can contain: the outputs must be identical after
// optimisation.
class RandomCode {
 public:
  // The same seed repeats the same program in the same build, so the seed printed with a failure
  // is enough to get the case back.
  explicit RandomCode(std::uint32_t seed) : random_(seed) {}

  // Gives 3 to 62 random instructions, then copies temporaries 0 to 5 to outputs 4 to 9. Without
  // these moves, much of the random code would reach no output and be removed as dead.
  Program make() {
    Program program;
    for (std::uint32_t i = 3 + below(60); i--;) program.push_back(instruction());
    for (std::uint32_t i = 0; i < 6; ++i) program.push_back(pvsMove(PVS_DST_OUTPUT, 4 + i, 15, t(i)));
    return program;
  }

 private:
  std::uint32_t below(std::uint32_t limit) { return static_cast<std::uint32_t>(random_() % limit); }
  std::uint32_t selects() {
    std::uint32_t result = 0;
    // Seven lanes in eight take a component, the rest the constants 0 or 1. The first draw ends up
    // in the highest bits, lane w.
    for (int i = 0; i < 4; ++i) result = result << 3 | (below(8) ? below(4) : 4 + below(2));
    return result;
  }
  std::uint32_t source() {
    // Repeated entries act as weights: half of the sources are temporaries, which creates
    // dependencies between instructions.
    constexpr std::uint32_t types[] = {PVS_SRC_TEMP,  PVS_SRC_TEMP,     PVS_SRC_TEMP,
                                       PVS_SRC_INPUT, PVS_SRC_CONSTANT, PVS_SRC_ALT_TEMP};
    const std::uint32_t type = types[below(6)];
    std::uint32_t word = pvsSource(type, below(type == PVS_SRC_ALT_TEMP ? 4 : 6), selects(), below(4) ? 0 : below(16));
    if (type == PVS_SRC_CONSTANT && !below(4)) word |= pvsAddressRelative | below(4) << 29;
    return word;
  }
  PvsInstruction instruction() {
    constexpr std::uint32_t operations[] = {1,  2,  2,  3,  3,  4,  4,  5,  6,  7,  7,  8,  8,  9,  10,  11,
                                            12, 13, 14, 65, 67, 68, 69, 71, 71, 73, 73, 75, 75, 66, 128, 129};
    constexpr std::uint32_t targets[] = {PVS_DST_TEMP,     PVS_DST_TEMP,   PVS_DST_TEMP,
                                         PVS_DST_TEMP,     PVS_DST_OUTPUT, PVS_DST_OUTPUT_X,
                                         PVS_DST_ALT_TEMP, PVS_DST_INPUT,  PVS_DST_ADDRESS};
    const auto operation = static_cast<PvsOperation>(operations[below(std::size(operations))]);
    const std::uint32_t target = targets[below(std::size(targets))];
    const std::uint32_t index = target == PVS_DST_ADDRESS ? 0 : below(target == PVS_DST_ALT_TEMP ? 4 : 6);
    PvsInstruction code = pvsOp3(operation, target, index, 1 + below(15), source(), source(), source());
    // A scalar half needs word 3, so the first operation must have fewer than three sources, and
    // it must not be a math operation itself. Alternate temporaries are excluded as its target
    // because the scalar half writes there.
    if (pvsSourceCount(operation) < 3 && operation < PVS_MATH && target != PVS_DST_ALT_TEMP && !below(4)) {
      constexpr std::uint32_t scalars[] = {65, 66, 67, 69, 71, 71, 71, 73, 73, 74, 75};
      code.word[0] |= pvsDual;
      code.word[3] = pvsScalarWord({.operation = scalars[below(std::size(scalars))],
                                    .type = below(4),
                                    .index = below(4),
                                    .selectA = below(6),
                                    .selectB = below(6),
                                    .negateA = below(2) != 0,
                                    .negateB = below(2) != 0,
                                    .destination = below(4),
                                    .component = below(4),
                                    .relative = false,
                                    .addressComponent = 0});
    }
    return code;
  }

  std::mt19937 random_;
};

// No result if a register overflows: the optimiser may replace zero times infinity.
std::optional<std::vector<PvsVector>> outputsOf(const Program& program) {
  std::vector<PvsVector> temporaries(pvsTemporaries), inputs(8), constants(256), outputs(pvsOutputs);
  for (std::size_t i = 0; i < 8; ++i)
    for (std::size_t c = 0; c < 4; ++c) {
      // The values are exact in binary and have both signs, with zeros among them: input 2 is 1,
      // 0, -1, -2. This reaches the special cases of reciprocals and logarithms.
      inputs[i].v[c] = 0.5f + static_cast<float>(i) * 0.25f - static_cast<float>(c);
      constants[i].v[c] = static_cast<float>(c) * 0.75f - static_cast<float>(i) * 0.5f;
    }
  PvsRegisters registers = {temporaries, inputs, constants, outputs, {}, {}, 0};
  const auto fits = [](const PvsVector& v) {
    return std::ranges::all_of(v.v, [](float c) { return std::fabs(c) < 1e30f; });
  };
  // Registers are checked after each instruction, since an overflow can vanish when its register
  // is overwritten. A NaN fails the comparison too. Outputs are left out because no instruction
  // can read them.
  for (const PvsInstruction& instruction : program) {
    EXPECT_TRUE(pvsExecute(instruction, registers));
    if (!std::ranges::all_of(temporaries, fits) || !std::ranges::all_of(inputs, fits) ||
        !std::ranges::all_of(registers.alternates, fits) || !fits(registers.address))
      return std::nullopt;
  }
  return outputs;
}

TEST(PvsOptimizer, PreservesResultsOfRandomCode) {
  std::uint32_t done = 0, failures = 0, results[12] = {};
  // The limit of 3 is tested between seeds, so one bad program still reports all its differing
  // components.
  for (std::uint32_t seed = 1; seed <= 5000 && failures < 3; ++seed) {
    const Program program = RandomCode(seed).make();
    const Optimized o = optimize(program);
    ++results[o.result];
    const auto before = outputsOf(program);
    if (o.result != PVS_OPT_OK || !before) continue;
    ++done;
    const auto after = outputsOf(o.code);
    ASSERT_TRUE(after);
    for (std::size_t i = 0; i < before->size(); ++i)
      for (std::size_t c = 0; c < 4; ++c) {
        const float a = (*before)[i].v[c], b = (*after)[i].v[c];
        // The comparison is exact, apart from the sign of zero. Outputs are not range-checked in
        // outputsOf, so an infinity or NaN can arrive here and is skipped.
        if (a == b || !std::isfinite(a)) continue;
        ADD_FAILURE() << "seed " << seed << ": output " << i << "."
                      << "xyzw"[c] << " is " << b << ", was " << a;
        ++failures;
      }
  }
  // Rejected programs and those that overflow are skipped above, so without these two minimums the
  // test could pass after comparing almost nothing.
  EXPECT_GT(results[PVS_OPT_OK], 4800u);
  EXPECT_GT(done, 1000u);
}

}  // namespace
