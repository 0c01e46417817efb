// Ordinary vertex shaders must run on the chip and give the same results as in the interpreter.
#include <gtest/gtest.h>

#include "client/shaders/glsl/test_expressions.h"
#include "client/shaders/glsl/test_program.h"
#include "client/shaders/il/text.h"
#include "client/shaders/vertex/vertex_lockstep.h"

namespace {

constexpr const char* shaders[] = {
    "void main() { gl_Position = ftransform(); gl_FrontColor = gl_Color; gl_TexCoord[0] = gl_TextureMatrix[0] * "
    "gl_MultiTexCoord0; }",
    // Lighting with a branch
    "uniform vec3 light; uniform vec4 ambient; void main() { vec3 n = normalize(gl_Normal); float d = dot(n, light); "
    "vec4 c = ambient;"
    " if (d > 0.0) { c += d * gl_Color; float s = max(dot(n, reflect(light, n)), 0.0); if (s > 0.1) c.xyz += pow(s, "
    "8.0); else c.w = 0.5; }"
    " gl_FrontColor = c; gl_Position = gl_Vertex; }",
    "uniform float a, b; float f(float x) { if (x < 0.5) return x * 2.0; return x - 1.0; } void main() { gl_Position = "
    "vec4(f(a), f(b), a > b ? a : b, 1.0);"
    " gl_FrontColor = vec4(!(a > b) || b > 1.0, a > 0.0 && b > 0.0, a == b, a != b); }",
    "uniform vec4 bones[4]; void main() { int i = int(gl_Color.x); gl_Position = bones[i] + bones[i + 1] * gl_Vertex; "
    "gl_TexCoord[1] = vec4(gl_Vertex[i]); }",
    "uniform mat3 m; void main() { vec3 p = gl_Vertex.xyz; for (int i = 0; i < 3; i++) p = m * p * 0.5 + m[i]; "
    "gl_Position = vec4(p, 1.0); }",
    "void main() { gl_Position = vec4(atan(gl_Vertex.x, gl_Vertex.y), sin(gl_Vertex.z), floor(gl_Vertex.w * 3.3), "
    "1.0); gl_PointSize = 3.0; }",
    // The value that is not selected is NaN.
    "void main() { float z = gl_Vertex.z, r = 0.25; if (z > 0.0) r = pow(z, 0.5); "
    "gl_Position = vec4(z > 0.0 ? log(z) : gl_Vertex.w, r, z, 1.0); }",
    "uniform float a[3]; void main() { vec4 v = gl_Vertex; int i = int(gl_Color.x); v[i] = 5.0; v[i + 1] += a[i]; "
    "gl_Position = v; }",
};

class VertexShaders : public ::testing::Test {
 protected:
  VertexShaders() {
    for (std::size_t i = 0; i < inputs.inputs.size(); ++i)
      inputs.inputs[i] = {{1, 0.25f + 0.5f * static_cast<float>(i), -0.75f, 0.5f + static_cast<float>(i)}};
    for (std::size_t i = 0; i < inputs.constants.size(); ++i)
      inputs.constants[i] = {{0.125f * static_cast<float>(i + 1), 0.75f, 0.5f - static_cast<float>(i % 3), 0.25f}};
  }

  void compare(const std::string& source) {
    TestProgram p;
    const ShCompileOptions unrolled = {1, 0, 1, 1};
    ASSERT_TRUE(p.compile(SH_VERTEX, source, &unrolled) && p.link()) << source << p.log;
    const auto code = p.code(SH_VERTEX);
    SCOPED_TRACE(source + "\n" + ilDisassemble(code));
    const VsTranslateHeader header = {.tokens = code.data(),
                                      .tokenCount = static_cast<std::uint32_t>(code.size()),
                                      .reservedConstants = static_cast<std::uint32_t>(inputs.constants.size())};
    ASSERT_EQ(__TranslateILtoTavikVS(nullptr, &header, compiled.get()), VS_OK);
    const auto chip = runChip(*compiled, inputs);
    ASSERT_TRUE(chip);
    EXPECT_EQ(difference(runInterpreter(p.context.get(), code, inputs), *chip, 1e-3), "");
  }

  LockstepInputs inputs = {};
  const std::unique_ptr<CompiledVertexProgram> compiled = std::make_unique<CompiledVertexProgram>();
};

TEST_F(VertexShaders, RunOnTheChip) {
  for (const char* source : shaders) compare(source);
}

TEST_F(VertexShaders, RunEveryExpressionOnTheChip) {
  for (const auto& [type, expression] : expressionCases)
    if (!std::string(type).starts_with("mat"))
      compare(expressionUniforms() + "void main() { gl_Position = " + expressionAsVec4(type, expression) + "; }");
}

}  // namespace
