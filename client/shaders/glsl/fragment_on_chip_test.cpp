// Ordinary fragment shaders must run on every chip generation and give the same results as in the interpreter.
#include <gtest/gtest.h>

#include "client/shaders/fragment/optimiser/lockstep.h"
#include "client/shaders/glsl/test_expressions.h"
#include "client/shaders/glsl/test_program.h"
#include "client/shaders/il/text.h"

namespace {

// The vertex shader writes two varyings; the textures are those of the lockstep test.
constexpr const char* vertex =
    "varying vec4 first; varying vec3 second; void main() { first = gl_Vertex; second = gl_Normal; gl_Position = "
    "gl_Vertex; }";
constexpr const char* head =
    "varying vec4 first; varying vec3 second; uniform vec4 u; uniform float k; uniform sampler2D base; uniform "
    "sampler2D other;\n";
constexpr const char* shaders[] = {
    "void main() { gl_FragColor = texture2D(base, gl_TexCoord[0].xy) * gl_Color; }",
    "void main() { vec4 c = texture2D(base, first.xy); if (c.a < 0.8) c.rgb *= 0.5; else c.rgb += u.rgb; gl_FragColor "
    "= c; }",
    "void main() { vec3 n = normalize(second); float d = max(dot(n, u.xyz), 0.0); vec4 c = gl_Color * d;"
    " if (d > 0.0) c += pow(d, 4.0) * texture2DProj(other, gl_TexCoord[1].xyw); gl_FragColor = clamp(c, 0.0, 1.0); }",
    "void main() { if (first.x > 100.0) discard; gl_FragColor = mix(u, gl_Color, k > 0.5 && first.y < 1.0 ? 0.25 : "
    "0.75); }",
    "void main() { if (first.y > 0.1) discard; gl_FragColor = u; }",
    "float shade(vec3 v) { if (v.x > v.y) return v.x; return v.y * 0.5; } void main() { gl_FragColor = "
    "vec4(shade(second), shade(second.yxz), 1.0, k); }",
    "void main() { vec4 sum = vec4(0.0); for (int i = 0; i < 3; i++) sum += texture2D(base, first.xy + vec2(float(i) * "
    "0.125, 0.0)) * 0.25; gl_FragColor = sum; }",
    "uniform float weights[4]; void main() { vec4 sum = vec4(0.0); for (int y = 0; y < 2; y++) for (int x = 0; x < 2; "
    "x++) sum += weights[y * 2 + x] * texture2D(base, first.xy + vec2(float(x), float(y)) * 0.125); gl_FragColor = "
    "sum; }",
    "void main() { gl_FragDepth = first.x * 0.5; gl_FragColor = vec4(gl_FogFragCoord) + gl_SecondaryColor; }",
    "void main() { gl_FragColor = vec4(gl_FragCoord.xy * 0.001, gl_FragCoord.z, 1.0); }",
    "void main() { gl_FragData[0] = u; gl_FragData[1] = gl_Color; gl_FragData[3].xy = first.xy; }",
    "void main() { gl_FragColor = vec4(step(0.5, fract(gl_FragCoord.x * 0.5)), smoothstep(0.0, 1.0, first.y), 0.0, "
    "1.0); }",
};

class FragmentShaders : public ::testing::Test {
 protected:
  FragmentShaders() {
    inputs.texCoords = {{{0.5f, 0.25f, 0.75f, 2}, {1, 0.5f, 0.25f, 4}}};
    inputs.generics = {{{0.5f, 0.25f, 0.75f, 2}, {0.6f, 0.3f, 0.2f, 1}}};
    inputs.colour = {0.25f, 0.5f, 0.75f, 1};
    inputs.clip = {0.125f, -0.25f, 0.5f, 1};
    for (std::size_t i = 0; i < inputs.constants.size(); ++i)
      inputs.constants[i] = {0.25f * static_cast<float>(i % 5 + 1), 0.5f, 0.75f - static_cast<float>(i % 2), 1};
  }

  void compare(const std::string& source) {
    TestProgram p;
    const ShCompileOptions unrolled = {1, 0, 1, 1};
    ASSERT_TRUE(p.compile(SH_VERTEX, vertex));
    ASSERT_TRUE(p.compile(SH_FRAGMENT, source, &unrolled) && p.link()) << source << p.log;
    p.context->attribs.viewport = {.x = 10, .y = 20, .width = 640, .height = 480};
    LockstepTextures textures(p.context.get());
    const auto code = p.code(SH_FRAGMENT);
    const std::string text = ilDisassemble(code);
    if (text.find("mova") != std::string::npos) return;  // the chip's fragment stage has no address register
    SCOPED_TRACE(source + "\n" + text);
    const FragmentResult truth = interpret(p.context.get(), code, inputs);
    EXPECT_FALSE(truth.refused);
    for (const chip::Generation generation :
         {chip::Generation::tavik, chip::Generation::ferron, chip::Generation::quisk}) {
      TranslatedProgram translated(p.context.get(), code, generation);
      EXPECT_EQ(difference(truth, translated.runOnChip(inputs), 1.0 / 256), "");
    }
  }

  FragmentInputs inputs = {};
};

TEST_F(FragmentShaders, RunOnTheChip) {
  for (const char* source : shaders) compare(std::string(head) + source);
}

TEST_F(FragmentShaders, RunEveryExpressionOnTheChip) {
  for (const auto& [type, expression] : expressionCases)
    if (!std::string(type).starts_with("mat"))
      compare(expressionUniforms() + "void main() { gl_FragColor = " + expressionAsVec4(type, expression) + "; }");
}

}  // namespace
