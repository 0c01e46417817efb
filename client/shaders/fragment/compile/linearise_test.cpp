// Linearised programs must compute the same results.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "client/shaders/fragment/flow/ilmp.h"
#include "client/shaders/fragment/optimiser/lockstep.h"
#include "client/shaders/il/text.h"
#include "client/testing/test_context.h"

namespace {

std::vector<std::uint32_t> linearise(const std::vector<std::uint32_t>& program) {
  std::uint32_t count = 77;
  std::uint32_t* tokens = MPLineariseILStream(program.data(), &count);
  if (!tokens) {
    EXPECT_EQ(count, 77u);
    return {};
  }
  std::vector<std::uint32_t> result(tokens, tokens + count);
  std::free(tokens);
  return result;
}

const FragmentInputs inputs = {.texCoords = {{{1, 2, 3, 4}, {-0.5f, 0.25f, 2.5f, -3}}},
                               .constants = {{{1, 0.5f, 0, -1}, {2, 3, 4, 5}, {0.25f, 2, 0, 1}, {7, 8, 9, 10}}}};

class Lineariser : public ::testing::Test {
 protected:
  std::string compare(const std::vector<std::uint32_t>& program) {
    const auto straight = linearise(program);
    if (straight.empty()) return "refused";
    const std::string text = ilDisassemble(straight);
    for (const char* word : {"ifc", "loop", "call", "func", "break"})
      if (text.find(word) != std::string::npos) return std::string("still has ") + word;
    return difference(interpret(context.get(), program, inputs), interpret(context.get(), straight, inputs), 1e-5);
  }

  TestContext context;
};

TEST_F(Lineariser, KeepsResults) {
  for (const char* body : {
           "mov r5, t0|mul r9, r5, t1|mov out0, r9|end",
           "mov r0, t0|ifc.gt t0.x, c0.x|mov r0.x, c1|else|mov r0.y, c1|endif|mov out0, r0|end",
           "mov r0, t0|ifc.ge t0.x, c0.x|mov r0.x, c1|else|mov r0.y, c1|endif|mov out0, r0|end",
           "mov out0, t0|ifc.lt t1.x, c0.x|mov out0.yz, c1|endif|end",
           "ifc.eq t1.x, c0.x|mov out0, c1|else|mov out0, c3|endif|end",
           "mov out0, t0|ifc.lt t0.x, t1.x|kill -c1|endif|end",
           "mov out0, t0|ifc.gt t0.x, t1.x|ifc.gt t0.x, t1.x|kill -c1|endif|endif|end",
           // r0.y is first written in the branch, then read together with r0.x
           "mov r0.x, t0|ifc.gt t0.x, t1.x|mov r0.y, c1|mov r0.x, c3|add r1, r0.xyyy, t0|else|mov r1, t0|mov r0.y, t1|"
           "endif|mov out0, r1|mov out1, r0.xyxy|end",
           "def i0, 0x3, 0x0, 0x1, 0|mov r0, t0|loop i0|add r0, r0, c1|endloop|mov out0, r0|end",
           "def i0, 0x0, 0x0, 0x1, 0|mov r0, t0|loop i0|add r0, r0, c1|endloop|mov out0, r0|end",
           "def i0, 0x5, 0x0, 0x1, 0|mov r0, t0|loop i0|ifc.gt r0.x, c3.x|break|endif|add r0, r0, c1|endloop|"
           "mov out0, r0|end",
           "def i0, 0x5, 0x0, 0x1, 0|mov r0, t0|loop i0|ifc.le r0.x, c3.x|add r0, r0, c1|else|add r0, r0, t1|break|"
           "endif|add r0, r0, c1|endloop|mov out0, r0|end",
           "def i0, 0x5, 0x0, 0x1, 0|mov r0, t0|loop i0|breakc.gt r0.x, c3.x|add r0, r0, c1|endloop|mov out0, r0|end",
           "mov r0, t0|call 1|call 1|mov out0, r0|endmain|func 1|add r0, r0, c1|call 2|ret|func 2|mul r0, r0, "
           "c1|ret|end",
       })
    EXPECT_EQ(compare(ilAssemble("fragment|dcl#1ff t0|dcl#1ff t1|" + std::string(body))), "") << body;
}

TEST_F(Lineariser, RejectsUnsupportedPrograms) {
  std::string deep = "mov r0, t0", twice;
  for (int i = 0; i < 64; ++i) deep += "|ifc.gt t0.x, c0.x";
  for (int i = 0; i < 64; ++i) deep += "|endif";
  // Each routine calls the next one twice.
  for (int i = 0; i < 40; ++i)
    twice +=
        "|func " + std::to_string(i) + "|call " + std::to_string(i + 1) + "|call " + std::to_string(i + 1) + "|ret";
  for (const std::string& body :
       {deep + "|end", "call 0|endmain" + twice + "|func 40|mov r0, t0|ret|end",
        "call 0|endmain" + twice + "|func 40|ret|end", std::string("call 1|endmain|func 1|call 1|ret|end"),
        std::string("call 2|end"), std::string("else|end"), std::string("ret|end"), std::string("endloop|end"),
        std::string("loop i0|endloop|end"), std::string("ifc.gt t0.x, c0.x|else|else|endif|end"),
        std::string("ifc.gt t0.x, c0.x|end"), std::string("mmul r0, t0, c0|end"),
        std::string("def i0, 0x2, 0, 0, 0|loop i0|ifc.gt t0.x, c0.x|ifc.gt t0.x, c0.x|break|endif|endif|endloop|end")})
    EXPECT_EQ(compare(ilAssemble("fragment|dcl#1ff t0|" + body)), "refused") << body.substr(0, 200);
}

// Nested blocks over a few registers that are written component by component.
class RandomBlocks {
 public:
  explicit RandomBlocks(std::uint32_t seed) : random_(seed) {}
  std::string make() {
    std::string text = "fragment|dcl#1ff t0|dcl#1ff t1|";
    for (int i = 0; i < 4; ++i) text += "mov r" + std::to_string(i) + ", " + (i % 2 ? "t0" : "t1") + "|";
    text += block(0);
    for (int i = 0; i < 4; ++i) text += "mov out" + std::to_string(i) + ", r" + std::to_string(i) + "|";
    return text + "end";
  }

 private:
  unsigned below(unsigned n) { return static_cast<unsigned>(random_() % n); }
  std::string operand() {
    std::string text = (below(3) ? "r" : "c") + std::to_string(below(4)) + ".";
    for (int i = 0; i < 4; ++i) text += "xyzw"[below(4)];
    return text;
  }
  std::string scalar() { return (below(3) ? "r" : "c") + std::to_string(below(4)) + "." + "xyzw"[below(4)]; }
  std::string block(int depth) {
    std::string text;
    for (unsigned count = 1 + below(4); count--;) {
      if (depth < 4 && below(3) == 0) {
        constexpr const char* relations[] = {"eq", "ne", "gt", "ge", "lt", "le"};
        text += std::string("ifc.") + relations[below(6)] + " " + scalar() + ", " + scalar() + "|" + block(depth + 1);
        if (below(2)) text += "else|" + block(depth + 1);
        text += "endif|";
      } else if (below(12) == 0) {
        text += "kill " + operand() + "|";
      } else {
        std::string mask;
        for (const char c : {'x', 'y', 'z', 'w'}) mask += below(2) ? c : '_';
        const char* opcodes[] = {"add", "min", "max", "sub"};
        text += opcodes[below(4)] + std::string(" ") + (below(12) ? "r" : "out") + std::to_string(below(4)) + "." +
                mask + ", " + operand() + ", " + operand() + "|";
      }
    }
    return text;
  }
  std::mt19937 random_;
};

TEST_F(Lineariser, RandomBlocks) {
  std::mt19937 seeds(3);
  for (int i = 0; i < 1500; ++i) {
    const std::uint32_t seed = static_cast<std::uint32_t>(seeds());
    const std::string text = RandomBlocks(seed).make();
    const std::string found = compare(ilAssemble(text));
    if (found.empty()) continue;
    ADD_FAILURE() << "seed " << seed << ": " << found << "\n" << text;
    break;
  }
}

}  // namespace
