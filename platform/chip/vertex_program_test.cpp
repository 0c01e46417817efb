// Each operation of the vertex engine, and how its operands are addressed.
#include "platform/chip/vertex_program.h"

#include <gtest/gtest.h>

#include <cmath>

namespace chip {
namespace {

// These encode the words of an instruction.
std::uint32_t head(unsigned operation, unsigned type, unsigned index, unsigned mask = 15) {
  return operation | type << 8 | index << 13 | mask << 20;
}
constexpr unsigned identity = 0 | 1 << 3 | 2 << 6 | 3 << 9;
std::uint32_t source(unsigned type, unsigned index, unsigned selects = identity, unsigned negate = 0) {
  return type | index << 5 | selects << 13 | negate << 25;
}
constexpr unsigned temporary = 0, input = 1, constant = 2;
constexpr unsigned toTemporary = 0, toAddress = 1, toOutput = 2, toSpread = 3, toInput = 5;

Vector run(const std::vector<VectorWords>& words, const std::vector<Vector>& constants,
           const std::vector<Vector>& inputs, const FlowControl& flow = {}) {
  const VertexRun result = runVertexProgram(words, constants, inputs, Generation::ferron, flow);
  EXPECT_EQ(result.fault, "");
  return result.outputs[0];
}

void expectVector(const Vector& value, const Vector& expected, const char* name) {
  for (int i = 0; i < 4; ++i) {
    if (std::isnan(expected[i])) {
      EXPECT_TRUE(std::isnan(value[i])) << name << ' ' << i;
    } else {
      EXPECT_FLOAT_EQ(value[i], expected[i]) << name << ' ' << i;
    }
  }
}

TEST(VertexProgram, Operations) {
  constexpr float big = 3.4028235e38f, none = NAN;
  const struct {
    const char* name;
    unsigned operation;
    Vector a, b, c, result;
  } cases[] = {
      {"dot", 1, {1, 2, 3, 4}, {5, 6, 7, 8}, {}, {70, 70, 70, 70}},
      {"multiply", 2, {1, 2, -3, 4}, {5, 6, 7, 0.5f}, {}, {5, 12, -21, 2}},
      {"add", 3, {1, 2, 3, 4}, {5, 6, 7, 8}, {}, {6, 8, 10, 12}},
      {"multiply and add", 4, {1, 2, 3, 4}, {5, 6, 7, 8}, {1, 1, 1, -1}, {6, 13, 22, 31}},
      {"distance", 5, {9, 2, 3, 9}, {9, 5, 9, 4}, {}, {1, 10, 3, 4}},
      {"fraction", 6, {1.25f, -1.25f, 3, 16777216.0f}, {}, {}, {0.25f, 0.75f, 0, 0}},
      {"maximum", 7, {1, 5, none, 3}, {2, 4, 7, none}, {}, {2, 5, 7, none}},
      {"minimum", 8, {1, 5, none, 3}, {2, 4, 7, none}, {}, {1, 4, 7, none}},
      {"at least", 9, {1, 2, 3, none}, {2, 2, 2, 2}, {}, {0, 1, 1, 0}},
      {"less", 10, {1, 2, 3, none}, {2, 2, 2, 2}, {}, {1, 0, 0, 0}},
      {"twice the product", 11, {1, 2, 3, 4}, {5, 6, 7, 8}, {1, 1, 1, 1}, {11, 25, 43, 65}},
      {"limited, by w", 12, {1, 0, 0, 3}, {9, 0, 0, 2}, {2, 0, 0, 5}, {5, 5, 5, 5}},
      {"limited, by x", 12, {1, 0, 0, 1}, {9, 0, 0, 2}, {2, 0, 0, 5}, {9, 9, 9, 9}},
      {"floor", 13, {1.5f, -1.5f, -2, 1e10f}, {}, {}, {1, -2, -2, 1e10f}},
      {"round", 14, {1.5f, -1.5f, 0.49f, -0.51f}, {}, {}, {2, -1, 0, -1}},
      {"macro multiply and add", 128, {1, 2, 3, 4}, {5, 6, 7, 8}, {1, 1, 1, 1}, {6, 13, 22, 33}},
      {"macro twice the product", 129, {1, 2, 3, 4}, {5, 6, 7, 8}, {1, 1, 1, 1}, {11, 25, 43, 65}},
      {"power of two, split", 65, {0, 0, 0, 2.5f}, {}, {}, {4, 0.5f, 5.656854f, 1}},
      {"logarithm, split", 66, {0, 0, 0, -12}, {}, {}, {3, 1.5f, 3.5849625f, 1}},
      {"logarithm of 0, split", 66, {}, {}, {}, {-big, 1, -big, 1}},
      {"power of e", 67, {9, 9, 9, 9}, {}, {9, 9, 9, 1}, {2.7182817f, 2.7182817f, 2.7182817f, 2.7182817f}},
      {"light", 68, {0, 0, 0, 0.5f}, {0, 0, 0, 3}, {0, 0, 0, 2}, {1, 3, 0.25f, 1}},
      {"light from behind", 68, {0, 0, 0, 0.5f}, {0, 0, 0, -3}, {0, 0, 0, 2}, {1, 0, 0, 1}},
      {"light, exponent limited", 68, {0, 0, 0, 2}, {0, 0, 0, 1}, {0, 0, 0, -500}, {1, 1, 2.938736e-39f, 1}},
      {"power", 69, {0, 0, 0, 3}, {9, 9, 9, 9}, {0, 0, 0, 4}, {81, 81, 81, 81}},
      {"reciprocal", 70, {0, 0, 0, 4}, {}, {}, {0.25f, 0.25f, 0.25f, 0.25f}},
      {"reciprocal of 0", 70, {}, {}, {}, {big, big, big, big}},
      {"reciprocal, 0 for 0", 71, {}, {}, {}, {0, 0, 0, 0}},
      {"reciprocal root", 72, {0, 0, 0, -4}, {}, {}, {0.5f, 0.5f, 0.5f, 0.5f}},
      {"reciprocal root of 0", 72, {}, {}, {}, {big, big, big, big}},
      {"signed reciprocal root", 73, {0, 0, 0, -4}, {}, {}, {-0.5f, -0.5f, -0.5f, -0.5f}},
      {"signed reciprocal root of 0", 73, {}, {}, {}, {0, 0, 0, 0}},
      {"scalar product", 74, {3, 5, 9, 9}, {}, {}, {15, 15, 15, 15}},
      {"power of two", 75, {0, 0, 0, -1}, {}, {}, {0.5f, 0.5f, 0.5f, 0.5f}},
      {"logarithm", 76, {0, 0, 0, 8}, {}, {}, {3, 3, 3, 3}},
      {"logarithm of 0", 76, {}, {}, {}, {-big, -big, -big, -big}},
      {"limited power", 79, {0, 0, 0, 0.5f}, {}, {0, 0, 0, 2}, {0.25f, 0.25f, 0.25f, 0.25f}},
      {"limited power of a negative", 79, {0, 0, 0, -3}, {}, {0, 0, 0, 1}, {0, 0, 0, 0}},
      {"limited power, no number", 79, {0, 0, 0, -3}, {}, {0, 0, 0, 0.5f}, {0, 0, 0, 0}},
      {"sine", 80, {0, 0, 0, 1}, {}, {}, {0.841471f, 0.841471f, 0.841471f, 0.841471f}},
      {"cosine", 81, {0, 0, 0, 1}, {}, {}, {0.5403023f, 0.5403023f, 0.5403023f, 0.5403023f}},
  };
  for (const auto& row : cases) {
    expectVector(run({{head(row.operation, toOutput, 0), source(input, 0), source(input, 1), source(input, 2)}}, {},
                     {row.a, row.b, row.c}),
                 row.result, row.name);
  }
}

TEST(VertexProgram, SourceAndTargetOperands) {
  const Vector in{0.5f, 1, 2, 3};
  const std::vector<Vector> constants{{10, 11, 12, 13}, {20, 21, 22, 23}, {30, 31, 32, 33}};
  const std::uint32_t ones = source(constant, 0, 5 | 5 << 3 | 5 << 6 | 5 << 9);
  const auto copy = [&](std::uint32_t from) { return VectorWords{head(2, toOutput, 0), from, ones, ones}; };
  const auto moveAddress = [&](float) { return VectorWords{head(2, toAddress, 0), source(input, 0), ones, ones}; };
  constexpr std::uint32_t relative = 1 << 4;
  const struct {
    const char* name;
    std::vector<VectorWords> words;
    Vector address, result;
  } cases[] = {
      {"selects and signs", {copy(source(input, 0, 4 | 5 << 3 | 4 << 6 | 5 << 9, 2))}, in, {0, -1, 0, 1}},
      {"selects without a sign", {copy(source(input, 0, 6 | 7 << 3 | 0 << 6 | 3 << 9, 15))}, in, {0, 0, -0.5f, -3}},
      {"no such source", {copy(source(7, 0, 0 | 5 << 3 | 2 << 6 | 3 << 9))}, in, {0, 1, 0, 0}},
      {"x to all", {{head(2, toSpread, 0, 2), source(input, 0), ones, ones}}, in, {0, 0.5f, 0, 1}},
      {"unwritten", {{head(2, toOutput, 0, 3), source(input, 0), ones, ones}}, in, {0.5f, 1, 0, 1}},
      {"relative", {moveAddress(0), copy(source(constant, 0) | relative)}, {2.7f, 0, 0, 0}, {30, 31, 32, 33}},
      {"relative, toward zero",
       {moveAddress(0), copy(source(constant, 1) | relative)},
       {-0.5f, 0, 0, 0},
       {20, 21, 22, 23}},
      {"relative, outside", {moveAddress(0), copy(source(constant, 2) | relative)}, {-3, 0, 0, 0}, {0, 0, 0, 0}},
      {"relative by w",
       {moveAddress(0), copy(source(constant, 0) | relative | 3u << 29)},
       {9, 9, 9, 1},
       {20, 21, 22, 23}},
      {"relative, no number", {moveAddress(0), copy(source(constant, 0) | relative)}, {NAN, 0, 0, 0}, {0, 0, 0, 0}},
      {"input written",
       {{head(2, toInput, 0, 1), source(constant, 1), ones, ones}, copy(source(input, 0))},
       in,
       {20, 1, 2, 3}},
      {"slot that no format names", {copy(source(input, 0)), {head(2, toOutput, 127), ones, ones, ones}}, in, in},
  };
  for (const auto& row : cases) expectVector(run(row.words, constants, {row.address}), row.result, row.name);
}

TEST(VertexProgram, ScalarHalfReadsBeforeTheVectorHalfWrites) {
  // Input 1 to output 1 and 2^(temporary 3).z to alternate temporary 2, w; then the same register in both halves.
  const VertexRun result = runVertexProgram(
      std::vector<VectorWords>{{head(2, toTemporary, 3), source(input, 0), source(0, 0, 05555), 0},
                               {0x10F02202, 0x00D10021, 0x016DA021, 0x19704060},
                               {head(2, toTemporary, 3) | 1u << 28, source(input, 1), source(0, 0, 05555), 0x19704060},
                               {head(2, toOutput, 0), source(3, 2), source(0, 0, 05555), 0}},
      {}, std::vector<Vector>{{0, 0, 3, 0}, {1, 2, 7, 4}});
  EXPECT_EQ(result.fault, "");
  expectVector(result.outputs[1], {1, 2, 7, 4}, "vector half");
  expectVector(result.outputs[0], {0, 0, 0, 8}, "scalar half");
}

TEST(VertexProgram, LoopsCallsAndJumps) {
  const std::uint32_t ones = source(constant, 0, 05555);
  const std::vector<Vector> constants{{1, 0, 0, 0}, {10, 0, 0, 0}, {100, 0, 0, 0}, {1000, 0, 0, 0}};
  const VectorWords addConstant{head(4, toTemporary, 0), source(constant, 0) | 1u << 31, ones, source(temporary, 0)};
  const VectorWords store{head(2, toOutput, 0), source(temporary, 0), ones, ones};
  const VectorWords twice{head(3, toTemporary, 0), source(temporary, 0), source(temporary, 0), 0};
  const auto record = [](unsigned b0, unsigned b1, unsigned b2, unsigned b3) {
    return b0 | b1 << 8 | b2 << 16 | b3 << 24;
  };
  // The loop counter is 1, then 3.
  FlowControl loop{.kinds = 2};
  loop.records[0] = record(0, 2, 1, 1);
  loop.loops[0] = 1 | 2 << 8;
  EXPECT_EQ(run({addConstant, store}, constants, {}, loop)[0], 1010);
  // A subroutine after the program, called before and after the first instruction.
  FlowControl call{.kinds = 3 | 3 << 2};
  call.records[0] = record(0, 2, 3, 1);
  call.records[1] = record(0xFF, 2, 3, 0);
  EXPECT_EQ(run({addConstant, store, twice}, constants, {}, call)[0], 2);
  FlowControl jump{.kinds = 1};
  jump.records[0] = record(0, 2, 0, 0);
  EXPECT_EQ(run({addConstant, twice, store}, constants, {}, jump)[0], 1);
  jump.records[0] = record(0, 0, 0, 0);
  EXPECT_NE(runVertexProgram(std::vector<VectorWords>{addConstant}, {}, {}, Generation::tavik, jump).fault, "");
}

}  // namespace
}  // namespace chip
