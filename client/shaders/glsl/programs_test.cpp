// Whole programs: compiled, linked and run by the interpreter.
#include <gtest/gtest.h>

#include "client/shaders/glsl/test_program.h"
#include "client/shaders/il/text.h"

namespace {

using Vec4 = TestProgram::Vec4;

TEST(Programs, BothStages) {
  TestProgram p;
  ASSERT_TRUE(p.compile(SH_VERTEX, "void main() { gl_Position = ftransform(); gl_FrontColor = gl_Color; }")) << p.log;
  ASSERT_TRUE(p.compile(SH_FRAGMENT, "void main() { gl_FragColor = gl_Color; }")) << p.log;
  ASSERT_TRUE(p.link()) << p.log;
  p.uniforms["gl_ModelViewProjectionMatrix"] = {2, 0, 0, 0, 0, 3, 0, 0, 0, 0, 4, 0, 5, 6, 7, 1};
  p.attributes["gl_Vertex"] = {1, 1, 1, 1};
  p.attributes["gl_Color"] = {0.25f, 0.5f, 0.75f, 1};
  ASSERT_EQ(p.run(SH_VERTEX), IL_FAULT_NONE);
  EXPECT_EQ(p.value(p.machine->position.registers[0]), (Vec4{7, 9, 11, 1}));
  EXPECT_EQ(p.value(p.machine->colours.registers[0]), (Vec4{0.25f, 0.5f, 0.75f, 1}));
  EXPECT_EQ(ilDisassemble(p.code(SH_FRAGMENT)), "fragment\ndcl#1ff col0\nmov r0, col0\nmov out0, r0\nend\n");
}

// The body of a fragment shader, after these uniforms: `one` = 1.0, `two` = 2.0, `three` = 3, `yes` = true, `no` =
// false, `v` = (1, 2, 3, 4), `list` = {10, 20, 30, 40}, `m` = columns (1, 2), (3, 4).
struct Program {
  const char* source;
  Vec4 color;
};
constexpr const char* uniforms =
    "uniform float one, two; uniform int three; uniform bool yes, no; uniform vec4 v; uniform float list[4];"
    "uniform mat2 m;\n";
const Program programs[] = {
    // Flow
    {"void main() { vec4 c = v; if (two > one) c.x = 9.0; else c.y = 9.0; gl_FragColor = c; }", {9, 2, 3, 4}},
    {"void main() { vec4 c = v; if (no) c.x = 9.0; else { if (yes) c.y = 8.0; c.z = 7.0; } gl_FragColor = c; }",
     {1, 8, 7, 4}},
    {"void main() { float s = 0.0; for (int i = 0; i < three; i++) s += float(i) * 10.0; gl_FragColor = vec4(s); }",
     {30, 30, 30, 30}},
    {"void main() { float s = 0.0; int i = 0; while (i < 10) { i++; if (i == 3) continue; if (i == 6) break; s += "
     "float(i); }"
     " gl_FragColor = vec4(s, float(i), 0.0, 0.0); }",
     {12, 6, 0, 0}},
    {"void main() { float s = 0.0; do { s += 1.0; if (s < 3.0) continue; s += 10.0; } while (s < 20.0); gl_FragColor = "
     "vec4(s); }",
     {24, 24, 24, 24}},
    {"void main() { float s = 0.0; do { s += 1.0; continue; } while (false); gl_FragColor = vec4(s); }", {1, 1, 1, 1}},
    {"void main() { float s = 0.0; for (int i = 0; i < 3; i++) for (int j = 0; j < 3; j++) { if (j > i) break; s += "
     "1.0; }"
     " gl_FragColor = vec4(s); }",
     {6, 6, 6, 6}},
    {"void main() { float s = 0.0, t; for (int i = 0; i < 4; i++) { if (i > 0) s += t; t = float(i) + 1.0; } "
     "gl_FragColor = vec4(s); }",
     {6, 6, 6, 6}},
    {"void main() { int i; float s = 0.0; for (i = 0; i < 4; i++) s += 1.0; for (; i < 8; i++) s += 10.0; gl_FragColor "
     "= vec4(s); }",
     {44, 44, 44, 44}},
    {"void main() { float s = 0.0; for (int i = 3; 0 < i; i -= 2) s += list[i]; gl_FragColor = vec4(s); }",
     {60, 60, 60, 60}},
    // Returns
    {"float f(float x) { if (x > 1.5) return 5.0; return 6.0; } void main() { gl_FragColor = vec4(f(one), f(two), 0.0, "
     "0.0); }",
     {6, 5, 0, 0}},
    {"float f(float x) { for (int i = 0; i < 9; i++) { if (float(i) > x) return float(i); } return -1.0; }"
     " void main() { gl_FragColor = vec4(f(two), f(100.0), 0.0, 0.0); }",
     {3, -1, 0, 0}},
    {"float f() { float s = 0.0; for (;;) { for (;;) { s += 1.0; if (s > 4.0) return s; } } return 0.0; } void main() "
     "{ gl_FragColor = vec4(f()); }",
     {5, 5, 5, 5}},
    {"bool f(inout float s) { while (yes) { s += 1.0; if (s > 3.0) { s += 100.0; return true; } } s = 0.0; return "
     "false; }"
     " void main() { float s = 0.0; bool b = f(s); gl_FragColor = vec4(s, float(b), 0.0, 0.0); }",
     {104, 1, 0, 0}},
    {"float g = 1.0; void f() { if (yes) return; g = 2.0; } void main() { f(); gl_FragColor = vec4(g); if (yes) "
     "return; gl_FragColor = v; }",
     {1, 1, 1, 1}},
    // Calls
    {"void f(float, float, out float c, inout float d) { c = d + 1.0; d = c * 2.0; } void main() { float a, b = 3.0; "
     "f(1.0, 2.0, a, b); gl_FragColor = vec4(a, b, 0.0, 0.0); }",
     {4, 8, 0, 0}},
    {"float f(float, float, float c) { return c; } void main() { gl_FragColor = vec4(f(1.0, 2.0, 3.0)); }",
     {3, 3, 3, 3}},
    {"float f(float x) { return x * 2.0 + 1.0; } void main() { gl_FragColor = vec4(f(f(f(one))), f(one) + f(two), 0.0, "
     "0.0); }",
     {15, 8, 0, 0}},
    {"void f(out float a) { a = 7.0; } void main() { float a[3]; int i = 0; a[0] = a[1] = a[2] = 1.0; f(a[i++]); "
     "gl_FragColor = vec4(a[0], a[1], a[2], float(i)); }",
     {7, 1, 1, 1}},
    {"void f(inout float a, inout int i) { i = 2; a += 5.0; } void main() { vec4 c = v; int i = 1; f(c[i], i); "
     "gl_FragColor = c; }",
     {1, 7, 3, 4}},
    {"float g = two; float f() { return g * 3.0; } float h = f(); void main() { gl_FragColor = vec4(g, h, 0.0, 0.0); }",
     {2, 6, 0, 0}},
    {"void f() { } void main() { float a = one; a = (f(), a + 1.0); gl_FragColor = vec4(a); }", {2, 2, 2, 2}},
    {"float f(float a[4]) { return a[1] + a[3]; } void main() { gl_FragColor = vec4(f(list)); }", {60, 60, 60, 60}},
    {"float f(int i) { return list[i]; } void main() { int i = 0; gl_FragColor = vec4(f(i++), f(i++), f(i), float(i)); "
     "}",
     {10, 20, 30, 2}},
    {"void main() { int i = 1; gl_FragColor = vec4(float(i + i++), float(++i), float(i--), float(i)); }", {2, 3, 3, 2}},
    {"float g = 0.0; bool f() { g += 1.0; return true; } void main() { bool b = no && f() || yes || f(); b = b && f(); "
     "gl_FragColor = vec4(g); }",
     {1, 1, 1, 1}},
    {"float g = 0.0; float f(float x) { g += x; return x; } void main() { float r = yes ? f(1.0) : f(5.0); "
     "gl_FragColor = vec4(r, g, 0.0, 0.0); }",
     {1, 1, 0, 0}},
    // Indices
    {"void main() { vec4 c = v; c[three] = 9.0; c[three - 3] += 5.0; c.zy = c.yz; gl_FragColor = c; }", {6, 3, 2, 9}},
    {"void main() { vec3 c = v.xyz; c[three - 1] = 9.0; vec2 d = v.xy; d[int(one)] *= 4.0; gl_FragColor = vec4(c.xz, "
     "d); }",
     {1, 9, 1, 8}},
    {"void main() { float a[5]; for (int i = 0; i < 5; i++) a[i] = float(i * i); int b[2]; b[0] = 3; b[1] = 4;"
     " gl_FragColor = vec4(a[b[three - 2]], -a[three], sin(a[three - 3]), a[4] > 15.0 ? 1.0 : 0.0); }",
     {16, -9, 0, 1}},
    {"void main() { mat2 a[2]; a[0] = m; a[1] = m * 10.0; int i = 1; gl_FragColor = vec4(a[i][i - 1], a[i][i][i], a[i "
     "- 1][i].x); }",
     {10, 20, 40, 3}},
    {"void main() { mat2 c = m; c *= c[0][0]; c[1] = c[0]; c *= m; gl_FragColor = vec4(c[0], c[1]); }", {3, 6, 7, 14}},
    {"void main() { ivec2 c = ivec2(9, 4); c /= c.x; vec2 d = v.zw; d *= m; d /= d.x; gl_FragColor = vec4(c, d); }",
     {1, 0, 1, 25.0f / 11}},
    {"void main() { gl_FragColor = vec4(mat3(1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, 8.0, 9.0)[three - 1], 0.0); }",
     {7, 8, 9, 0}},
    // Structures
    {"struct S { float a; vec2 b[2]; mat2 m; }; void f(inout S s) { s.b[1].y += 1.0; } void main() { S s; s.a = 5.0; "
     "s.b[0] = v.xy; s.b[1] = v.zw; s.m = m;"
     " f(s); gl_FragColor = vec4(s.a, s.b[1], s.m[1].y); }",
     {5, 3, 5, 4}},
    {"struct T { mat2 m; }; struct S { float a; T t; vec2 b; }; S f(S s) { s.t.m[1].x = 9.0; return s; } void main() { "
     "S s = S(one, T(m), v.xy);"
     " S t = f(s); gl_FragColor = vec4(t.t.m[1], float(s == t), float(s != t)); }",
     {9, 4, 0, 1}},
    {"struct S { float a; vec2 b; }; void main() { S s = S(1.0, vec2(2.0)); S t[2]; t[0] = s; t[1] = S(two, v.zw); int "
     "i = 1;"
     " gl_FragColor = vec4(t[i].b, t[i - 1].b.y, float(t[0] == s && s != t[1])); }",
     {3, 4, 2, 1}},
};

TEST(Programs, GiveWhatTheyShould) {
  for (const bool unrolled : {false, true})
    for (const Program& program : programs) {
      TestProgram p;
      const ShCompileOptions options = {1, 0, unrolled, 1};
      ASSERT_TRUE(p.compile(SH_FRAGMENT, std::string(uniforms) + program.source, &options)) << program.source << p.log;
      ASSERT_TRUE(p.link()) << program.source << p.log;
      p.uniforms = {{"one", {1}}, {"two", {2}}, {"three", {3}}, {"yes", {1}}, {"v", {1, 2, 3, 4}}, {"m", {1, 2, 3, 4}}};
      for (int i = 0; i < 4; ++i) p.uniforms["list[" + std::to_string(i) + "]"] = {10.0f * static_cast<float>(i + 1)};
      ASSERT_EQ(p.run(SH_FRAGMENT), IL_FAULT_NONE) << program.source;
      EXPECT_EQ(p.color(), program.color) << program.source << "\n" << ilDisassemble(p.code(SH_FRAGMENT));
    }
}

}  // namespace
