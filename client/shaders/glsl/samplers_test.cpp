// Texture lookups must use the right sampler, however the shader refers to it.
#include <gtest/gtest.h>

#include "client/shaders/glsl/test_program.h"

namespace {

// Textures with a constant value, which identifies their sampler.
class Numbers {
 public:
  explicit Numbers(ContextRecord* context) {
    for (std::size_t i = 0; i < std::size(textures_); ++i) {
      textures_[i].levels = &level_;
      textures_[i].targetIndex = TEXTURE_2D;
      textures_[i].parameters = {.minLod = -1000, .maxLod = 1000};
      textures_[i].minFilter =
          textures_[i].magFilter = [](ContextRecord* ctx, TextureObject*, float, float, float, float, float texel[4]) {
            std::fill_n(texel, 4, numbers_[ctx->attribs.texture.activeUnit]);
          };
      context->texture.unit[i].current = &textures_[i];
    }
  }
  void set(std::size_t unit, float number) { numbers_[unit] = number; }

 private:
  static inline float numbers_[16];
  TextureObject textures_[16] = {};
  TextureLevel level_ = {.innerWidthF = 1, .innerHeightF = 1, .baseFormat = GL_RGBA};
};

constexpr const char* declarations =
    "struct Layer { float k; sampler2D map; sampler2D more[2]; }; struct Material { vec4 c; Layer l[2]; };"
    "uniform sampler2D a, t[3]; uniform Layer one, two[3]; uniform Material m[2]; uniform int none, first, second;"
    "vec4 look(sampler2D s) { return texture2D(s, vec2(0.0)); }"
    "vec4 lookAt(sampler2D s[3], int i) { return look(s[i]) + look(s[0]); }"
    "vec4 both(sampler2D x, sampler2D y) { return look(x) * 10.0 + look(y); }"
    "vec4 layer(Layer l) { return l.k * texture2D(l.map, vec2(0.0)); }"
    "vec4 more(float k, Layer l, int i) { l.k = k; return layer(l) + look(l.more[i]); }"
    "vec4 material(Material m, int i) { return m.c + layer(m.l[i]) + more(2.0, m.l[0], i); }\n";

const std::map<std::string, float> numbers = {{"a", 1},
                                              {"t[0]", 2},
                                              {"t[1]", 3},
                                              {"t[2]", 4},
                                              {"one.map", 5},
                                              {"one.more[1]", 7},
                                              {"two[1].map", 9},
                                              {"two[1].more[0]", 17},
                                              {"two[2].map", 10},
                                              {"two[2].more[1]", 11},
                                              {"m[0].l[1].map", 13},
                                              {"m[1].l[0].map", 14},
                                              {"m[1].l[0].more[1]", 16},
                                              {"m[1].l[1].map", 15}};

struct Case {
  const char* expression;
  float value;
};
const Case cases[] = {
    {"look(a)", 1},
    {"look(t[second])", 4},
    {"look(t[none]) + look(t[first])", 5},
    {"lookAt(t, first)", 5},
    {"both(t[first], t[second])", 34},
    {"look(one.map) + look(one.more[first])", 12},
    {"texture2D(two[second].map, vec2(0.0))", 10},
    {"texture2D(two[second].more[first], vec2(0.0))", 11},
    {"look(two[first].more[none])", 17},
    {"layer(one)", 2 * 5},
    {"layer(two[first])", 3 * 9},
    {"more(10.0, one, 1)", 10 * 5 + 7},
    {"layer(m[first].l[first])", 4 * 15},
    {"material(m[first], first)", 1 + 4 * 15 + 2 * 14 + 16},
    {"texture2D(m[none].l[first].map, vec2(0.0)) * (one.k + two[first].k)", 13 * 5},
};

TEST(Samplers, AreResolvedInEveryExpression) {
  for (const Case& c : cases) {
    SCOPED_TRACE(c.expression);
    TestProgram p;
    Numbers textures(p.context.get());
    ASSERT_TRUE(
        p.compile(SH_FRAGMENT, declarations + std::string("void main() { gl_FragColor = ") + c.expression + "; }"))
        << p.log;
    ASSERT_TRUE(p.link()) << p.log;
    p.uniforms = {{"first", {1}},    {"second", {2}}, {"one.k", {2}},
                  {"two[1].k", {3}}, {"m[1].c", {1}}, {"m[1].l[1].k", {4}}};
    unsigned count;
    const ShSamplerInfo* samplers;
    ShGetSamplers(p.linker, &count, &samplers);
    ASSERT_LE(count, 16u);
    for (unsigned i = 0; i < count; ++i) {
      const auto known = numbers.find(samplers[i].name);
      textures.set(i, known == numbers.end() ? 100 : known->second);
    }
    EXPECT_EQ(p.run(SH_FRAGMENT), IL_FAULT_NONE);
    EXPECT_EQ(p.color()[0], c.value);
  }
}

}  // namespace
