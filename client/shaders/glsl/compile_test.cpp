// Invalid sources, and sources that try to crash the compiler or to exhaust its resources.
#include <gtest/gtest.h>

#include <thread>

#include "client/shaders/glsl/test_program.h"

namespace {

// V and F stand for the two languages in the table and the tests below.
constexpr ShLanguage V = SH_VERTEX, F = SH_FRAGMENT;

// One source and its exact outcome. The log is compared as a whole, so a row with an empty log
// also requires that the source draws no warning. A row can succeed with a warning, as the one for
// GL_EXT_gpu_shader4 does.
struct Source {
  ShLanguage language;
  const char* text;
  bool compiles;
  const char* log;
};
// The summary after the messages of the front end. #count turns the argument into text as it is
// written, so ERRORS(2) gives "ERROR: 2 compilation errors." and the rest of the line, then a
// blank line. Errors of the code generator, such as NO_VALUE, come without it.
#define ERRORS(count) "ERROR: " #count " compilation errors.  No code generated.\n\n"
#define SAMPLERS "struct S { sampler2D t; float k; }; uniform S s, u;\n"
// Composed in TZOXCompiler::nodeTemp, after the front end has accepted the source. It appears once
// per source, because nodeTemp stops the code generation.
#define NO_VALUE "ERROR: 0:2: a structure with samplers can only be a uniform or a parameter\n"
const Source sources[] = {
    {F, "void main() { gl_FragColor = vec4(1.0); }", true, ""},
    {F, "", true, ""},
    {V, " /* nothing */ \n", true, ""},
    {F, "void main() { gl_FragColor = vec4(a); }", false, "ERROR: 0:1: 'a' : undeclared identifier \n" ERRORS(1)},
    {V, "void main() { float a = 1; }", false,
     "ERROR: 0:1: '=' :  cannot convert from ' const int' to ' temp float'\n" ERRORS(1)},
    {F, "#version 120\nvoid main() { }", false, "ERROR: version not supported\n"},
    {F, "#version 110\nvoid main() { }", true, ""},
    {F, "#define ONE 1.0 // a\r#ifdef ONE\n\r\vvoid main()\f{ gl_FragColor = vec4(ONE); }\r\n#endif", true, ""},
    {F, "//\r\n//\r\rvoid main() { a }", false,
     "ERROR: 0:4: 'a' : undeclared identifier \n"
     "ERROR: 0:4: '' :  syntax error, unexpected RIGHT_BRACE, expecting COMMA or SEMICOLON\n" ERRORS(2)},
    // All errors are reported at once.
    {F, "void main() {\nfloat b = 1;\nfloat d = c;\n}", false,
     "ERROR: 0:2: '=' :  cannot convert from ' const int' to ' temp float'\n"
     "ERROR: 0:3: 'c' : undeclared identifier \n" ERRORS(2)},
    {F, "float a__b; void main() { }", false, "ERROR: 0:1: 'a__b' : reserved built-in name \n" ERRORS(1)},
    {F, "#ifdef GL_EXT_gpu_shader4\n#error known\n#endif\n#extension GL_EXT_gpu_shader4 : enable\nvoid main() { }",
     true, "WARNING: 0:4: '#extension' : extension not supported: GL_EXT_gpu_shader4\n"},
    {F,
     "#extension GL_ARB_texture_rectangle : enable\nuniform sampler2DRect r; void main() { gl_FragColor = "
     "texture2DRect(r, vec2(1.0)); }",
     true, ""},
    {F, "uniform sampler2DRect r; void main() { gl_FragColor = texture2DRect(r, vec2(1.0)); }", true, ""},
    {V, "void main() { gl_TexCoord[8] = gl_Position = gl_Vertex; }", false,
     "ERROR: 0:1: 'gl_TexCoord array size' : must be less than or equal to gl_MaxTextureCoords (8)\n" ERRORS(1)},
    // Reserved or different in later versions.
    {F,
     "/* \\\n \\ */ // \\\nstruct common { float active, length; }; uniform float filter[2]; float case(common "
     "partition) "
     "{ return partition.active + partition.length; } void main() { gl_FragColor = vec4(filter[1] + "
     "length(vec2(1.0))); }",
     true, ""},
    {F,
     "#define TWICE(x) \\\n  ((x) + \\\n  (x))\nvoid main() { gl_FragColor = vec4(TWICE(0.25)); }\n#define ONE \\\n  "
     "1.0\n"
     "float b = c;",
     false, "ERROR: 0:7: 'c' : undeclared identifier \n" ERRORS(1)},
    {F,
     "#ifndef __VERSION__\n#error no\n#endif\n#if defined(__VERSION__) && __VERSION__ == 110\nvoid main() { "
     "gl_FragColor = vec4(1.0f, .5F, 1e0f, 0.0); }\n#endif",
     true, ""},
    {F, "void main() { float filter = 1; }", false,
     "ERROR: 0:1: '=' :  cannot convert from ' const int' to ' temp float'\n" ERRORS(1)},
    {F, "#version 110 es\nvoid main() { }", false, "ERROR: version not supported\n"},
    {V, "\nattribute ivec2 a; void main() { gl_Position = vec4(a, a); }", false,
     "ERROR: 0:2: 'a' : attributes cannot be integers\n" ERRORS(1)},
    // Notes in disabled text can contain anything, also nested directives.
    {F,
     "#if 0\nA 5\" pipe since 08\n#if 1\n#else\n#endif\n#foo 6\"\n#else\nvoid main() { }\n#endif\n#if 0\n9\"\n#elif "
     "1\nfloat a = b;\n#endif",
     false, "ERROR: 0:13: 'b' : undeclared identifier \n" ERRORS(1)},
    // Structures with samplers have no value.
    {F, SAMPLERS "S f() { return s; } void main() { gl_FragColor = texture2D(f().t, vec2(0.0)); }", false, NO_VALUE},
    {F, SAMPLERS "void main() { gl_FragColor = texture2D((gl_FrontFacing ? s : u).t, vec2(0.0)); }", false, NO_VALUE},
    {F, SAMPLERS "void main() { gl_FragColor = texture2D(S[2](s, u)[1].t, vec2(0.0)); }", false, NO_VALUE},
    {F, "float a[100000000]; uniform int i; void main() { gl_FragColor = vec4(a[i]); }", false,
     "Internal compiler error:too many registers\n"},
};

TEST(Compiling, ReportsErrors) {
  for (const Source& source : sources) {
    // A new program for each row, so no message of an earlier source can be taken for one of this
    // row. EXPECT goes on to the next row after a failure.
    TestProgram p;
    EXPECT_EQ(p.compile(source.language, source.text), source.compiles) << source.text;
    EXPECT_EQ(p.log, source.log);
  }
  TestProgram p;
  // With these options the reserved name a__b is accepted, which the table rejects, and the log
  // states that no code was requested.
  const ShCompileOptions onlyCheck = {0, 1, 0, 1};
  EXPECT_TRUE(p.compile(F, "float a__b; void main() { }", &onlyCheck));
  EXPECT_TRUE(p.log.ends_with("No errors.  No code generation or linking was requested.\n")) << p.log;
  // Compiling succeeded, but without code there is nothing to link.
  EXPECT_FALSE(p.link());
}

TEST(Compiling, AcceptsLongNames) {
  // The names are equal for 20000 letters and differ only in the additional last one. If names
  // were cut or compared in part, both uniforms would become one.
  const std::string name(20000, 'n'), other = name + "o";
  TestProgram p;
  // Multiplication binds first, so a component is name + other * 0.5. With the values set below,
  // the first is 1 + 2 * 0.5 = 2 and the last 4 + 2 * 0.5 = 5.
  EXPECT_TRUE(p.compile(F, "#define M" + name + " 0.5\nuniform vec4 " + name + ", " + other +
                               "; void main() { gl_FragColor = " + name + " + " + other + " * M" + name + "; }"))
      << p.log.substr(0, 200);
  EXPECT_TRUE(p.link()) << p.log;
  p.uniforms = {{name, {1, 2, 3, 4}}, {other, {2, 2, 2, 2}}};
  // ASSERT, because the color means nothing if the program did not run to its end.
  ASSERT_EQ(p.run(F), IL_FAULT_NONE);
  EXPECT_EQ(p.color(), (TestProgram::Vec4{2, 3, 4, 5}));
  // The same object compiles again, and the uniforms of the first source must no longer be known.
  EXPECT_FALSE(p.compile(F, "void main() { " + name + "; }"));
  // The first quote in the log must open the complete name, so a message with a shortened name
  // fails.
  EXPECT_EQ(p.log.find("'" + name + "' : undeclared"), p.log.find("'"));
}

// A handle of the wrong kind has to give the error value of the called function, not be used as if
// it were the right kind.
TEST(Compiling, RejectsHandlesOfTheWrongKind) {
  const ShHandle compiler = ShConstructCompiler(F, 0), linker = ShConstructLinker(SH_FRAGMENT_ONLY, 0),
                 map = ShConstructUniformMap();
  // For a kind that the constructors do not know there is no object, only a null handle.
  EXPECT_EQ(ShConstructCompiler(2, 0), nullptr);
  EXPECT_EQ(ShConstructLinker(1, 0), nullptr);
  // Neither initialized nor read: the test looks only at the return values.
  unsigned count;
  const ShSamplerInfo* samplers;
  const ShUniformInfo* uniforms;
  EXPECT_EQ(ShGetSamplers(compiler, &count, &samplers), -1);
  // A map that no link has filled is still a map, so this query succeeds.
  EXPECT_EQ(ShGetUniforms(map, &count, &uniforms), 1);
  EXPECT_EQ(ShGetExecutable(compiler, 0), nullptr);
  EXPECT_EQ(ShLink(linker, &map, 1), 0);
  // Both calls pass no text. The linker is the wrong kind and fails, while zero strings are for
  // the compiler what the empty source in the table is: valid.
  EXPECT_EQ(ShCompile(linker, nullptr, 0, nullptr), 0);
  EXPECT_EQ(ShCompile(compiler, nullptr, 0, nullptr), 1);
  // A null handle must be accepted too. It is written ShHandle{} because the list needs one common
  // type, which nullptr would not have.
  for (const ShHandle handle : {compiler, linker, map, ShHandle{}}) ShDestruct(handle);
}

// Joins part(0) to part(count - 1). The index lets a part refer to the one before it: part(0) of
// the doubling functions defines f1 by means of f0.
std::string repeated(int count, const auto& part) {
  std::string text;
  for (int i = 0; i < count; ++i) text += part(i);
  return text;
}

// None of these may crash, hang or exhaust the memory. `log`: expected message; empty: compiles and links.
TEST(Compiling, SurvivesHostileSources) {
  using std::to_string;
  // Ignores the index: repeated(3, plus) gives "+a+a+a". The chains below show that 1900 additions
  // pass and 40000 do not.
  const auto plus = [](int) { return "+a"; };
  const struct {
    // Names the case in a failure message, where a source of 100000 characters would be no help.
    const char* what;
    std::string source;
    const char* log;
  } hostile[] = {
      {"a long chain", "uniform float a; void main() { gl_FragColor = vec4(a" + repeated(40000, plus) + "); }",
       "too complex"},
      {"the longest chain", "uniform float a; void main() { gl_FragColor = vec4(a" + repeated(1900, plus) + "); }", ""},
      {"a chain behind a comment",
       "//\runiform float a; void main() { gl_FragColor = vec4(a" + repeated(40000, plus) + "); }", "too complex"},
      {"brackets in a directive",
       "#if " + std::string(50000, '(') + "1" + std::string(50000, ')') + "\nvoid main() { }\n#endif", "too complex"},
      {"conditions without a beginning",
       repeated(8, [](int) { return "#else\n#endif\n"; }) + "void main() { gl_FragColor = vec4(1.0); }",
       "0:1: '#else' : there is no #if before it"},
      {"conditions in conditions",
       repeated(5000, [](int) { return "#if 1\n"; }) + "void main() { }" +
           repeated(5000, [](int) { return "\n#endif"; }),
       "nesting"},
      {"a chain in macros",
       "#define A0 +a+a\n" +
           repeated(40,
                    [](int i) {
                      // Each macro is twice the one before: A0 adds 2 terms, A1 adds 4, and A40
                      // would add 2^41, from a source of some 40 short lines.
                      return "#define A" + to_string(i + 1) + " A" + to_string(i) + " A" + to_string(i) + "\n";
                    }) +
           "uniform float a; void main() { gl_FragColor = vec4(a A40); }",
       "too complex"},
      {"a chain in arguments",
       "#define D(x) x x\nuniform float a; void main() { gl_FragColor = vec4(a " +
           repeated(40, [](int) { return "D("; }) + "+a" + std::string(40, ')') + "); }",
       "too complex"},
      {"calls that double",
       "float f0(float a) { return a * a; }" +
           repeated(30,
                    [](int i) {
                      // f1 calls f0 twice, f2 calls f1 twice, and so on. With all calls inlined,
                      // f30 would contain 2^30 copies of f0.
                      const std::string f = "f" + to_string(i);
                      return "float f" + to_string(i + 1) + "(float a) { return " + f + "(a) + " + f + "(a + 1.0); }";
                    }) +
           "void main() { gl_FragColor = vec4(f30(gl_Color.x)); }",
       "too long when all function calls are inlined"},
      {"a long line of calls",
       "float f0(float a) { return a * a; }" +
           repeated(
               5000,
               [](int i) { return "float f" + to_string(i + 1) + "(float a) { return f" + to_string(i) + "(a); }"; }) +
           "void main() { gl_FragColor = vec4(f5000(gl_Color.x)); }",
       "too long when all function calls are inlined"},
      {"structures that double",
       "struct S0 { float a; };" +
           repeated(40, [](int i) { return "struct S" + to_string(i + 1) + " { S" + to_string(i) + " a, b; };"; }) +
           "uniform S40 s; void main() { gl_FragColor = vec4(1.0); }",
       "too complex"},
      {"structures in structures that double",
       "struct S0 { float a; };" +
           repeated(40,
                    [](int i) {
                      // The doubling of the previous case by way of a nested type: b and c both
                      // are of type T0, which holds an S0, so S1 holds two of them and S40 would
                      // hold 2^40 floats.
                      const std::string inner = "T" + to_string(i);
                      return "struct S" + to_string(i + 1) + " { struct " + inner + " { S" + to_string(i) +
                             " a; } b; " + inner + " c; };";
                    }) +
           "uniform S40 s; void main() { gl_FragColor = vec4(1.0); }",
       "too complex"},
      {"a structure in a structure, and so on", repeated(20000, [](int) { return "struct { "; }) + "float a; ",
       "memory exhausted"},
      {"fewer of them, in use",
       "struct S { " + repeated(1000, [](int) { return "struct { "; }) + "float a; " +
           repeated(1000, [](int) { return "} a; "; }) + "}; S f(S s) { return s; } void main() { S s; s.a" +
           repeated(1000, [](int) { return ".a"; }) + " = 0.5; gl_FragColor = vec4(f(s) == s); }",
       "nested too deeply"},
      {"structures that double in macros",
       "#define DOUBLE(s, t) struct s { t a, b; };\nstruct S0 { float a; };" +
           repeated(40, [](int i) { return "DOUBLE(S" + to_string(i + 1) + ", S" + to_string(i) + ")"; }) +
           "void f(S40 s) { } void main() { }",
       "too complex"},
      {"loops in loops, each run once",
       "void main() { float s = 0.0; " +
           repeated(60,
                    [](int i) {
                      // Each loop runs its body once, so the addition is done a single time. A
                      // generator that went through the body twice per level would do so 2^60
                      // times.
                      const std::string n = "i" + to_string(i);
                      return "for (int " + n + " = 0; " + n + " < 1; " + n + "++) ";
                    }) +
           "s += 1.0; gl_FragColor = vec4(s); }",
       ""},
      {"loops in loops",
       "void main() { float s = 0.0; " +
           repeated(100,
                    [](int i) {
                      // Here the innermost block is large as well, 1500 statements under 100
                      // loops. This depth has to pass, unlike the 1000 nested conditions of "deep
                      // blocks".
                      return "for (int i" + to_string(i) + " = 0; i" + to_string(i) + " < 1; i" + to_string(i) + "++) ";
                    }) +
           "{" + repeated(1500, [](int) { return "s = s * s + 0.5;"; }) + "} gl_FragColor = vec4(s); }",
       ""},
      {"deep brackets", "void main() { gl_FragColor = " + std::string(100000, '(') + "1.0; }", "ERROR"},
      {"deep blocks", "void main() { " + repeated(1000, [](int) { return "if (gl_FrontFacing) "; }) + "discard; }",
       "nested too deeply"},
      {"copies of arrays",
       "float a[16000]; float f(float b[16000]) { return b[1]; } void main() { float s = 0.0;" +
           repeated(1000, [](int) { return "s += f(a);"; }) + "gl_FragColor = vec4(s); }",
       "too many"},
      {"many registers",
       "uniform int i; void main() { float s = 0.0; " +
           repeated(40,
                    [](int n) {
                      // Forty arrays of 3000 elements make 120000, while GetFreeTemp ends its
                      // register numbers at 0x10000, which is 65536. The index is a uniform, so
                      // its value is not known to the compiler.
                      return "float a" + to_string(n) + "[3000]; a" + to_string(n) + "[i] = 1.0; s += a" +
                             to_string(n) + "[i];";
                    }) +
           " gl_FragColor = vec4(s); }",
       "too many registers"},
  };
  for (const auto& [what, source, log] : hostile) {
    TestProgram p;
    const ShCompileOptions unrolled = {1, 0, 1, 1};
    // A case may fail in either step. Linking is tried only after the compiler has succeeded.
    const bool good = p.compile(F, source, &unrolled) && p.link();
    // An empty expected message asks for success, any other for failure.
    EXPECT_EQ(good, !*log) << what << p.log.substr(0, 300);
    // Searched for, not compared, so the text around it may vary. An empty message is found in
    // every log, which leaves the check above to decide those cases.
    EXPECT_NE(p.log.find(log), std::string::npos) << what << p.log.substr(0, 300);
  }
}

TEST(Compiling, IsThreadSafe) {
  std::vector<std::thread> threads;
  std::atomic<int> good = 0;
  // Threads 0 and 2 compile fragment shaders, 1 and 3 vertex shaders. t is captured by value
  // because the loop changes it while the threads run.
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&good, t] {
      for (int i = 0; i < 10; ++i) {
        TestProgram p;
        // Adds 1 for a program that compiles and links, otherwise 0. Four threads with ten
        // programs each make the 40 expected below.
        good += p.compile(t % 2 ? V : F, t % 2 ? "void main() { gl_Position = ftransform(); }" : "void main() { }") &&
                p.link();
        // Called by each thread while the others may be compiling and its own program still
        // exists. The four programs that follow in this thread must work all the same.
        if (i == 5) ShFinalize();
      }
    });
  // All threads must have ended before the sum is read and before the vector is destroyed:
  // destroying a thread that was not joined ends the process.
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(good, 40);
}

}  // namespace
