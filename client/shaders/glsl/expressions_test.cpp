// Compiles every expression twice: with literals, where the front end computes the value, and with uniforms, where the
// generated code does. Both must agree.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "client/shaders/glsl/test_expressions.h"
#include "client/shaders/glsl/test_program.h"

namespace {

// Writes a value of any type to gl_FragData.
std::string store(const std::string& type, const std::string& e) {
  const char size = type.back();
  if (type.starts_with("mat")) {
    std::string text = type + " result = " + e + ";";
    for (char c = '0'; c < size; ++c) {
      const std::string column = std::string("result[") + c + "]";
      text += std::string("gl_FragData[") + c + "] = vec4(" + column +
              (size == '2'   ? ", 0.0, 0.0);"
               : size == '3' ? ", 0.0);"
                             : ");");
    }
    return text;
  }
  return "gl_FragData[0] = " + expressionAsVec4(type, e) + ";";
}

// Returns the error or difference; empty: both agree.
std::string disagreement(const std::string& type, const std::string& expression) {
  TestProgram::Vec4 results[2][4];
  for (int i = 0; i < 2; ++i) {
    TestProgram p;
    std::string source = i ? expressionUniforms() : "";
    for (const ExpressionName& n : expressionNames) {
      if (!i) source += std::string("#define ") + n.name + " " + n.literal + "\n";
      p.uniforms[n.name] = n.value;
    }
    if (!p.compile(SH_FRAGMENT, source + "void main() { " + store(type, expression) + " }") || !p.link())
      return expression + "\n" + p.log;
    if (p.run(SH_FRAGMENT)) return expression + " does not run";
    for (int o = 0; o < 4; ++o) results[i][o] = p.color(o);
  }
  for (int o = 0; o < 4; ++o)
    for (std::size_t c = 0; c < 4; ++c) {
      const float folded = results[0][o][c], computed = results[1][o][c];
      if (std::fabs(folded - computed) <= 2e-5f * std::max(1.0f, std::fabs(folded))) continue;
      return expression + ": " + std::to_string(folded) + " folded, " + std::to_string(computed) + " computed";
    }
  return {};
}

TEST(Expressions, FoldedAndComputedAgree) {
  for (const ExpressionCase& c : expressionCases) EXPECT_EQ(disagreement(c.type, c.expression), "");
}

// Random expressions. Scalars that share a register start at any component, so these also find instructions that read
// neighbouring components.
class RandomExpressions {
 public:
  explicit RandomExpressions(unsigned seed) : random_(seed) {}

  std::string make(const std::string& type, int depth) {
    if (!depth || pick(6) == 0) return leaf(type);
    const auto e = [&](const char* t) { return make(t, depth - 1); };
    const auto sub = [&] { return make(type, depth - 1); };
    const std::string size(1, type.back());
    if (type == "bool") {
      switch (pick(8)) {
        case 0:
          return "(" + e("float") + " < " + e("float") + ")";
        case 1:
          return "(" + e("vec3") + " == " + e("vec3") + ")";
        case 2:
          return "(" + sub() + " && " + sub() + ")";
        case 3:
          return "(" + sub() + " || " + sub() + ")";
        case 4:
          return "(" + sub() + " ^^ " + sub() + ")";
        case 5:
          return "!" + sub();
        case 6:
          return "any(greaterThan(" + e("vec2") + ", " + e("vec2") + "))";
        default:
          return "all(lessThanEqual(" + e("vec4") + ", " + e("vec4") + "))";
      }
    }
    if (type == "int") {
      constexpr const char* operators[] = {" + ", " - ", " * "};
      return pick(4) ? "(" + sub() + operators[pick(3)] + sub() + ")" : "int(" + e("float") + ")";
    }
    if (type == "mat2") {
      switch (pick(4)) {
        case 0:
          return "(" + sub() + " + " + sub() + ")";
        case 1:
          return "mat2(" + e("vec2") + ", " + e("vec2") + ")";
        case 2:
          return "(" + e("float") + " * " + sub() + ")";
        default:
          return "(" + sub() + " - " + sub() + ")";
      }
    }
    switch (pick(12)) {
      case 0:
        return "(" + sub() + " + " + sub() + ")";
      case 1:
        return "(" + sub() + " - " + sub() + ")";
      case 2:
        return "(" + sub() + " * " + e("float") + ")";
      case 3:
        return "(" + e("bool") + " ? " + sub() + " : " + sub() + ")";
      case 4:
        return "(-" + sub() + ")";
      case 5:
        return "min(" + sub() + ", " + sub() + ")";
      case 6:
        return "clamp(" + sub() + ", -2.0, 3.0)";
      case 7:
        return "abs(" + sub() + ")";
      case 8:
        return type == "float" ? "dot(" + e("vec3") + ", " + e("vec3") + ")" : type + "(" + e("float") + ")";
      case 9:
        return type == "float" ? "float(" + e("int") + ")" : "step(" + sub() + ", " + sub() + ")";
      case 10:
        return type == "float"  ? e("vec3") + "[" + std::to_string(pick(3)) + "]"
               : type == "vec2" ? "(" + e("mat2") + " * " + sub() + ")"
                                : "floor(" + sub() + ")";
      default:
        return type == "float"  ? e("vec4") + ".z"
               : type == "vec2" ? e("vec3") + ".zx"
               : type == "vec3" ? "vec3(" + e("vec2") + ", " + e("float") + ")"
                                : "vec4(" + e("float") + ", " + e("vec3") + ".yxz)";
    }
  }

 private:
  unsigned pick(unsigned count) { return static_cast<unsigned>(random_()) % count; }
  std::string leaf(const std::string& type) {
    std::vector<const char*> fitting;
    for (const ExpressionName& n : expressionNames)
      if (type == n.type) fitting.push_back(n.name);
    return fitting[pick(static_cast<unsigned>(fitting.size()))];
  }
  std::mt19937 random_;
};

TEST(Expressions, FoldedAndComputedAgreeAtRandom) {
  constexpr const char* types[] = {"float", "vec2", "vec3", "vec4", "int", "bool", "mat2"};
  RandomExpressions expressions(4711);
  for (int i = 0; i < 300; ++i) {
    const std::string type = types[i % 7];
    ASSERT_EQ(disagreement(type, expressions.make(type, 1 + i % 4)), "") << i;
  }
}

}  // namespace
