// Every expression is compiled twice: with literals, where the front end computes it, and with uniforms, where the
// generated code does. Both have to agree.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "client/shaders/glsl/test_program.h"

namespace {

struct Name {
  const char *type, *name, *literal;
  std::vector<float> value;
};
const Name names[] = {
    {"float", "fa", "0.75", {0.75f}},
    {"float", "fb", "(-2.5)", {-2.5f}},
    {"float", "fc", "3.0", {3}},
    {"int", "ia", "7", {7}},
    {"int", "ib", "(-3)", {-3}},
    {"int", "ic", "2", {2}},
    {"bool", "ba", "true", {1}},
    {"bool", "bb", "false", {0}},
    {"vec2", "v2a", "vec2(0.5, -1.5)", {0.5f, -1.5f}},
    {"vec2", "v2b", "vec2(2.0, 0.25)", {2, 0.25f}},
    {"vec3", "v3a", "vec3(1.0, -2.0, 0.5)", {1, -2, 0.5f}},
    {"vec3", "v3b", "vec3(0.25, 3.0, -1.0)", {0.25f, 3, -1}},
    {"vec4", "v4a", "vec4(1.5, -0.5, 2.0, 0.0)", {1.5f, -0.5f, 2, 0}},
    {"vec4", "v4b", "vec4(0.5, 0.5, -3.0, 1.0)", {0.5f, 0.5f, -3, 1}},
    {"ivec2", "i2a", "ivec2(5, -8)", {5, -8}},
    {"ivec3", "i3a", "ivec3(9, -4, 6)", {9, -4, 6}},
    {"ivec3", "i3b", "ivec3(2, 3, -6)", {2, 3, -6}},
    {"bvec2", "b2a", "bvec2(true, false)", {1, 0}},
    {"bvec3", "b3a", "bvec3(true, true, false)", {1, 1, 0}},
    {"bvec4", "b4a", "bvec4(true, true, true, true)", {1, 1, 1, 1}},
    {"mat2", "m2a", "mat2(1.0, 2.0, -0.5, 0.25)", {1, 2, -0.5f, 0.25f}},
    {"mat2", "m2b", "mat2(0.5, -1.0, 3.0, 2.0)", {0.5f, -1, 3, 2}},
    {"mat3", "m3a", "mat3(1.0, 2.0, 3.0, -1.0, 0.5, 0.0, 2.0, -2.0, 1.0)", {1, 2, 3, -1, 0.5f, 0, 2, -2, 1}},
    {"mat3", "m3b", "mat3(0.0, 1.0, 0.5, 2.0, 2.0, -1.0, 1.0, 3.0, 0.25)", {0, 1, 0.5f, 2, 2, -1, 1, 3, 0.25f}},
    {"mat4",
     "m4a",
     "mat4(1.0, 0.5, 0.0, 2.0, 3.0, -1.0, 1.0, 0.0, 0.25, 2.0, -2.0, 1.0, 0.0, 1.0, 4.0, -0.5)",
     {1, 0.5f, 0, 2, 3, -1, 1, 0, 0.25f, 2, -2, 1, 0, 1, 4, -0.5f}},
};

// Spreads a value of any type over the fragment's outputs.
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
  if (size < '2' || size > '4') return "gl_FragData[0] = vec4(float(" + e + "));";
  return std::string("gl_FragData[0] = vec4(vec") + size + "(" + e + ")" +
         (size == '2'   ? ", 0.0, 0.0);"
          : size == '3' ? ", 0.0);"
                        : ");");
}

// Returns what went wrong, or nothing.
std::string disagreement(const std::string& type, const std::string& expression) {
  TestProgram::Vec4 results[2][4];
  for (int i = 0; i < 2; ++i) {
    TestProgram p;
    std::string source;
    for (const Name& n : names) {
      source += i ? std::string("uniform ") + n.type + " " + n.name + ";\n"
                  : std::string("#define ") + n.name + " " + n.literal + "\n";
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

struct Case {
  const char *type, *expression;
};
const Case cases[] = {
    {"float", "fa + fb"},
    {"float", "fa - fb * fc / fa"},
    {"float", "-fb"},
    {"float", "-(-fb) - -fa"},
    {"int", "ia / ic"},
    {"int", "ib * ia / ic"},
    {"int", "(ia - 1) / ib"},
    {"ivec3", "i3a / i3b"},
    {"ivec3", "i3a * ic - i3b"},
    {"ivec2", "-i2a + ia"},
    {"vec3", "v3a * fa + fb - v3b / v3a"},
    {"vec4", "fc / v4b * v4a.wzyx"},
    {"bool", "fa < fc"},
    {"bool", "fa >= 0.75 && ia <= 7"},
    {"bool", "fa > fc || ia != ib || bb"},
    {"bool", "ba ^^ bb"},
    {"bool", "(ba ^^ true) || !ba"},
    {"bool", "v3a == v3b"},
    {"bool", "v3a == vec3(1.0, -2.0, 0.5)"},
    {"bool", "v4a != v4b"},
    {"bool", "v2a != vec2(0.5, -1.5)"},
    {"bool", "m2a == m2b"},
    {"bool", "m3a == m3a"},
    {"bool", "m3a != m3b"},
    {"bool", "m4a != m4a"},
    {"bool", "ba == bb"},
    {"float", "ba ? fa : fb"},
    {"vec3", "fa > 1.0 ? v3a : v3b"},
    {"mat3", "ia == 7 ? m3b : m3a"},
    {"vec2", "v3a.zx"},
    {"vec4", "v4a.wwyx.zyxw"},
    {"float", "v3b[1] + v4a[2]"},
    {"float", "v4a[ic]"},
    {"float", "-v4a[ic] + v3a[ic] * v2b[ic - 1]"},
    {"float", "v4b[ia - 7] + v4b[ic - 1] + v4b[ic + 1]"},
    {"vec3", "m3a[1]"},
    {"vec3", "m3a[ic]"},
    {"float", "m3a[ic - 1][ic] + m4a[3][1]"},
    {"vec2", "vec2(v4a[ic], 1.0)"},
    {"vec2", "m2a * v2a"},
    {"vec2", "v2a * m2a"},
    {"vec3", "m3a * v3a"},
    {"vec3", "v3a * m3a"},
    {"vec4", "m4a * v4a"},
    {"vec4", "v4a * m4a"},
    {"mat2", "m2a * m2b"},
    {"mat3", "m3a * m3b"},
    {"mat4", "m4a * m4a"},
    {"mat3", "m3a * fa + m3b / fc - fb"},
    {"mat2", "matrixCompMult(m2a, m2b)"},
    {"mat2", "-m2a"},
    {"float", "(-m2a)[1].x"},

    {"float", "float(ba) + float(ia)"},
    {"int", "int(fb) + int(ba)"},
    {"bool", "bool(fa) && bool(ia)"},
    {"bool", "bool(bb) || bool(ia - 7)"},
    {"vec4", "vec4(fa)"},
    {"vec3", "vec3(v4a)"},
    {"vec4", "vec4(v2a, fb, 1.0)"},
    {"vec4", "vec4(1.0, fa, 2.0, 3.0)"},
    {"vec4", "vec4(fa, v3a.yx, 0.0)"},
    {"vec4", "vec4(-v2a.x, v2a.y, -v2a.y, 1.0)"},
    {"vec4", "vec4(v3a.zy, v3a.x, v3a)"},
    {"ivec3", "ivec3(v3b)"},
    {"bvec3", "bvec3(v4a.wxy)"},
    {"vec3", "vec3(b3a)"},
    {"bvec2", "bvec2(v2a.x > 0.0, v2a.y > 0.0)"},
    {"mat2", "mat2(fa)"},
    {"mat3", "mat3(fb)"},
    {"mat4", "mat4(v4a, v4b, v4a.yxwz, fa, v3a)"},
    {"mat2", "mat2(v3a, v3b)"},
    {"mat3", "mat3(v3a, v3b, fa, v2a)"},
    {"mat2", "mat2(v4a)"},
    {"vec4", "vec4(fa, m2a)"},
    {"vec4", "vec4(m2a)"},
    {"vec2", "vec2(m3a)"},
    {"float", "float(m3a)"},

    {"vec2", "vec2(radians(fb), fa)"},
    {"vec3", "degrees(v3a)"},
    {"vec3", "sin(v3a)"},
    {"vec3", "cos(v3b * 3.0)"},
    {"vec2", "tan(v2a)"},
    {"vec2", "asin(v2a * 0.5)"},
    {"vec2", "acos(v2a * 0.5)"},
    {"vec4", "atan(v4a * 2.0)"},
    {"vec3", "atan(v3a, v3b)"},
    {"vec3", "atan(-v3b, v3a)"},
    {"vec2", "vec2(atan(0.0 * fa, fb), atan(fb, 0.0 * fa))"},
    {"vec2", "pow(v2b, vec2(fb, fc))"},
    {"vec3", "exp(v3a)"},
    {"vec2", "log(v2b)"},
    {"vec3", "exp2(v3a)"},
    {"vec2", "log2(v2b)"},
    {"vec2", "sqrt(v2b)"},
    {"vec2", "inversesqrt(v2b)"},
    {"vec3", "abs(v3a)"},
    {"vec4", "sign(v4a)"},
    {"vec3", "floor(v3a)"},
    {"vec3", "ceil(v3a)"},
    {"vec3", "fract(v3a * 0.75)"},
    {"vec3", "mod(v3a, fa)"},
    {"vec3", "mod(v3a, v3b)"},
    {"vec3", "min(v3a, fa)"},
    {"vec3", "max(v3a, v3b)"},
    {"vec4", "clamp(v4a, fb, fa)"},
    {"vec4", "clamp(v4a, v4b - 1.0, v4b)"},
    {"vec3", "mix(v3a, v3b, fa)"},
    {"vec3", "mix(v3a, v3b, v3b.yzx)"},
    {"vec3", "step(fa, v3b)"},
    {"vec3", "step(v3a, v3b)"},
    {"vec3", "smoothstep(-1.0, fc, v3b)"},
    {"vec3", "smoothstep(v3a - 2.0, v3a + 3.0, v3b)"},
    {"float", "length(v3a) + length(v2a) + length(fb) + length(v4b)"},
    {"float", "distance(v3a, v3b) + distance(fa, fb)"},
    {"float", "dot(v2a, v2b) + dot(v4a, v4b) + dot(fa, fb)"},
    {"vec3", "cross(v3a, v3b)"},
    {"vec3", "normalize(v3a)"},
    {"vec4", "normalize(v4b)"},
    {"vec2", "normalize(v2a)"},
    {"vec2", "vec2(fa, normalize(fb))"},
    {"vec3", "faceforward(v3a, v3b, v3a)"},
    {"vec2", "faceforward(v2a, v2b, -v2a)"},
    {"vec3", "reflect(v3a, v3b)"},
    {"vec2", "reflect(v2a, normalize(v2b))"},
    {"vec3", "refract(normalize(v3a), normalize(v3b), fa)"},
    {"vec3", "refract(normalize(v3a), normalize(v3b), fc)"},
    {"bvec3", "lessThan(v3a, v3b)"},
    {"bvec3", "lessThanEqual(i3a, i3b)"},
    {"bvec3", "greaterThan(v3a, v3b)"},
    {"bvec3", "greaterThanEqual(v3a, v3a)"},
    {"bvec3", "equal(v3a, vec3(1.0, 2.0, 0.5))"},
    {"bvec3", "notEqual(b3a, bvec3(true))"},
    {"bvec3", "not(b3a)"},
    {"bool", "any(b3a) && !any(not(b4a))"},
    {"float", "float(any(b3a)) + float(all(b4a))"},
    {"bool", "all(b3a.xy)"},
    {"bool", "all(b3a) || all(lessThan(v2a, v2b))"},
    {"float", "(fa, fb)"},
};

TEST(Expressions, FoldedAndComputedAgree) {
  for (const Case& c : cases) EXPECT_EQ(disagreement(c.type, c.expression), "");
}

// Scalars in one register start at any component; instructions must not see their neighbours.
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
    for (const Name& n : names)
      if (type == n.type) fitting.push_back(n.name);
    return fitting[pick(static_cast<unsigned>(fitting.size()))];
  }
  std::mt19937 random_;
};

TEST(Expressions, RandomOnesAgree) {
  constexpr const char* types[] = {"float", "vec2", "vec3", "vec4", "int", "bool", "mat2"};
  RandomExpressions expressions(4711);
  for (int i = 0; i < 300; ++i) {
    const std::string type = types[i % 7];
    ASSERT_EQ(disagreement(type, expressions.make(type, 1 + i % 4)), "") << i;
  }
}

}  // namespace
