// Behaviour that only the interpreter has, and special values of instructions. Ordinary values are compared with the
// vertex engine in client/shaders/vertex/vertex_lockstep_test.cpp.
#include <gtest/gtest.h>

#include <bit>
#include <cmath>

#include "client/context/swrast/il_machine.h"
#include "client/shaders/il/text.h"
#include "client/testing/test_context.h"

namespace {

constexpr float largest = 3.4028235e38f, large = 3.8942226e34f, nan = NAN;

// c0 = (1, 2, 3, 4), c1 = (-3, 0, NaN, -4), c2 = (0.75, 0.5, -2.5, 6), c3 = 0; `result` is expected in r0.
struct Case {
  const char* body;
  float result[4];
};
const Case cases[] = {
    {"div r0, c1, c3", {-largest, largest, -largest, -largest}},
    {"div#1 r0, c1, c3", {0, 0, 0, 0}},
    {"div#2 r0, c1, c3", {-large, large, -large, -large}},
    {"rcp r0, -c3", {largest, largest, largest, largest}},
    {"rsq#3 r0, c3", {large, large, large, large}},
    {"rsq#3 r0, c1", {0.5f, 0.5f, 0.5f, 0.5f}},
    {"log2 r0, c3", {-largest, -largest, -largest, -largest}},
    {"log2 r0, c1", {0, 0, 0, 0}},
    {"logp#3 r0, c3", {-large, 1, -large, 1}},
    {"pow r0, c1, c0", {0, 0, 0, 0}},
    {"nrm#1 r0, c3", {0, 0, 0, 0}},
    {"mod r0, c1.xxww, c0.z0xy", {0, -3, 0, 0}},
    {"set.ne r0, c1, c1", {0, 0, 1, 0}},
    {"set.ge r0, c1, c3", {0, 1, 0, 0}},
    {"max r0, c1, c0", {1, 2, 3, 4}},
    {"min r0, c1, c0", {-3, 0, 3, -4}},
    {"clamp r0, c1, c3, c0", {0, 0, nan, 0}},
    {"sgn r0, c1", {-1, 0, -1, -1}},
    {"trunc r0, c2", {0, 0, -2, 6}},
    {"mov r0, c0|cmov r0, c1.xyxy, c2", {0.75f, 2, -2.5f, 4}},
    {"lit r0, c2.yyyw", {1, 0.5f, 0.015625f, 1}},
    {"expp r0, c2.z", {0.125f, 0.5f, 0.17677669f, 1}},
    {"log2 r0, c2.1", {0, 0, 0, 0}},

    {"mov r0, c2^bias^x2", {0.5f, 0, -6, 11}},
    {"mov r0, c2^inv^bias^x2", {-0.5f, 0, 6, -11}},
    {"mov r0, c0^div3", {0.25f, 0.5f, 0.75f, 4}},
    {"mov r0, c1.-x-y-x-w^abs", {-3, -0.0f, -3, -4}},
    {"mov r0.xy^x2^sat, c2", {1, 1, 0, 0}},
    {"mov a0, -c2|mov r0, c0[a0.z]", {0.75f, 0.5f, -2.5f, 6}},
    {"mov a0, c1|mov r0, c0[a0.x]", {1, 2, 3, 4}},  // index out of range: the register itself

    {"default#e4 r0|mov r1, r0|mov r0, r9", {0, 0, 1, 1}},
    {"def i0, 3, 10, -4, 0|indexrange r0, r12|loop i0|mov r0[loop], c0|endloop|add r0, r10, r6|add r0, r0, r2",
     {3, 6, 9, 12}},
    {"def i0, 3, 10, -4, 0|mov r6, c2|loop i0|mov r0[loop], c0|endloop", {1, 2, 3, 4}},  // no range declared
    {"def i0, 9, 0, 0, 0|loop i0|add r0, r0, c0|ifc.ge r0.x, c0.z|break|endif|endloop", {3, 6, 9, 12}},
    {"def i0, 9, 0, 0, 0|mov r1, c0.0|loop i0|add r1, r1, c0|continuec.gt r1.x, c0.y|mov r0, r1|endloop", {2, 4, 6, 8}},
    {"defb type0:4, 1|if type0:4|mov r0, c0|else|mov r0, c2|endif", {1, 2, 3, 4}},
    {"if type0:5|mov r0, c0|else|mov r0, c2|endif", {0.75f, 0.5f, -2.5f, 6}},
    {"call 1|add r0, r0, c0|endmain|func 1|ifc.lt c3, c0|mov r0, c2|ret|endif|mov r0, c0|ret", {1.75f, 2.5f, 0.5f, 10}},
    {"noise r0, c0", {0, 0, 0, 0}},
    {"noise#3 r0, c0", {0, 0, 0, 0}},
};

TEST(Interpreter, SpecialValuesAndFlow) {
  TestContext context;
  for (const auto& [body, result] : cases) {
    ILVirtualMachine* m = nullptr;
    ASSERT_TRUE(__glAllocateILVM(context.get(), &m));
    const float constants[4][4] = {{1, 2, 3, 4}, {-3, 0, nan, -4}, {0.75f, 0.5f, -2.5f, 6}, {}};
    for (int i = 0; i < 4; ++i) {
      const auto& [x, y, z, w] = std::bit_cast<std::array<std::uint32_t, 4>>(constants[i]);
      __glSetILConstFloat(context.get(), m, i, x, y, z, w);
    }
    const auto program = ilAssemble("vertex|" + std::string(body) + "|end");
    ASSERT_EQ(__glBindILProgram(m, program), IL_FAULT_NONE) << body;
    __glRunILProgram(m, -1, false);
    for (int c = 0; c < 4; ++c) {
      const float found = std::bit_cast<float>(m->temporaries.registers[0].word[c]);
      if (std::isnan(result[c]))
        EXPECT_TRUE(std::isnan(found)) << body << " "
                                       << "xyzw"[c];
      else
        EXPECT_FLOAT_EQ(found, result[c]) << body << " "
                                          << "xyzw"[c];
    }
    __glFreeILVM(context.get(), &m);
  }
}

// Noise has no specified values, but it must be smooth and bounded.
TEST(Interpreter, NoiseIsSmooth) {
  TestContext context;
  ILVirtualMachine* m = nullptr;
  ASSERT_TRUE(__glAllocateILVM(context.get(), &m));
  for (const char* text : {"vertex|noise r0, v0|end", "vertex|noise#1 r0, v0|end", "vertex|noise#2 r0, v0|end",
                           "vertex|noise#3 r0, v0|end"}) {
    const auto program = ilAssemble(text);
    ASSERT_EQ(__glBindILProgram(m, program), IL_FAULT_NONE);
    float last[4] = {}, sum = 0;
    for (int i = 0; i <= 2000; ++i) {
      const float at = static_cast<float>(i) / 100 - 10;
      for (std::uint32_t& word : m->inputs.registers[0].word) word = std::bit_cast<std::uint32_t>(at);
      __glRunILProgram(m, -1, false);
      for (int c = 0; c < 4; ++c) {
        const float value = std::bit_cast<float>(m->temporaries.registers[0].word[c]);
        ASSERT_LE(std::fabs(value), 1.6f) << text;
        ASSERT_LE(std::fabs(value - last[c]), i ? 0.1f : 1.6f) << text << " at " << at;
        sum += std::fabs(value);
        last[c] = value;
      }
    }
    EXPECT_GT(sum, 100) << text;
  }
  __glFreeILVM(context.get(), &m);
}

// Tokens that an application could pass: they are rejected, or run without access outside the machine's memory.
TEST(Interpreter, SurvivesAnyTokens) {
  TestContext context;
  ILVirtualMachine* m = nullptr;
  ASSERT_TRUE(__glAllocateILVM(context.get(), &m));
  std::uint32_t seed = 1, accepted = 0;
  const auto random = [&] { return seed = seed * 1664525 + 1013904223, seed >> 8; };
  for (int round = 0; round < 20000; ++round) {
    std::vector<std::uint32_t> program = {1, 0x102};
    for (std::uint32_t i = random() % 6; i--;) {
      program.push_back(random() % 101 | (random() % 8) << 16);
      for (std::uint32_t k = random() % 5; k--;)
        program.push_back((random() % 26) << 16 | random() % 40 | (random() % 6 ? 0 : ilHasModifier | ilHasRelative));
    }
    program.push_back(IL_END);
    if (__glBindILProgram(m, program) != IL_FAULT_NONE) continue;
    ++accepted;
    __glRunILProgram(m, -1, false);
  }
  EXPECT_GT(accepted, 1000u);
  __glFreeILVM(context.get(), &m);
}

}  // namespace
