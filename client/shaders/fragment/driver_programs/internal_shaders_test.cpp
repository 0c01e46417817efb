// Internal shaders against their formulas, on the chip model of every generation.
#include "client/context/shaders/internal_shaders.h"

#include <gtest/gtest.h>

#include "client/context/chip/pixel_shader_state.h"
#include "client/context/entry/drawable.h"
#include "client/shaders/fragment/optimiser/optimiser_lockstep.h"
#include "client/testing/test_context.h"

namespace {

const FragmentInputs inputs = [] {
  FragmentInputs in = {.texCoords = {{{0.25f, 0.5f, 0, 1}, {1, 0.75f, 0, 1}}}, .colour = {0.25f, 1.5f, 0.5f, 0.625f}};
  for (unsigned i = 18; i < 29; ++i)
    for (unsigned c = 0; c < 4; ++c) in.constants[i][c] = 0.0625f * static_cast<float>((i * (c + 3)) % 16);
  return in;
}();

using Formula = Vector4 (*)(const Vector4& texel, const std::array<Vector4, 40>& c);

template <class Each>
Vector4 each(Each f) {
  Vector4 v;
  for (unsigned i = 0; i < 4; ++i) v[i] = f(i);
  return v;
}
Vector4 texelOf(unsigned unit, const Vector4& at) { return lockstepTexel(unit, at[0], at[1], at[2], 0); }
Vector4 mad(const Vector4& a, const Vector4& b, const Vector4& c) {
  return each([&](unsigned i) { return a[i] * b[i] + c[i]; });
}

const std::pair<ContextShader, Formula> formulas[] = {
    {INTERNAL_PASS_THROUGH, [](auto&, auto&) { return inputs.colour; }},
    {INTERNAL_ACCUMULATE, [](auto& t, auto& c) { return mad(t, c[18], texelOf(1, inputs.texCoords[1])); }},
    {INTERNAL_ACCUM_CLEAR, [](auto&, auto& c) { return c[18]; }},
    {INTERNAL_ACCUM_LOAD, [](auto& t, auto& c) { return mad(t, c[18], {}); }},
    {INTERNAL_ACCUM_MULT, [](auto& t, auto& c) { return mad(t, c[18], {}); }},
    {INTERNAL_ACCUM_ADD,
     [](auto& t, auto& c) {
       return mad(t, {1, 1, 1, 1}, c[18]);
     }},
    {INTERNAL_ACCUM_RETURN, [](auto& t, auto& c) { return mad(t, c[18], {}); }},
    {INTERNAL_DRAW_PIXELS, [](auto& t, auto& c) { return mad(t, c[21], c[22]); }},
    {INTERNAL_DRAW_IMAGING,
     [](auto& t, auto& c) {
       const Vector4 v = mad(t, c[21], c[22]);
       const Vector4 product = each([&](unsigned i) {
         const Vector4& row = c[23 + i];
         return v[0] * row[0] + v[1] * row[1] + v[2] * row[2] + v[3] * row[3];
       });
       return mad(product, c[27], c[28]);
     }},
    {INTERNAL_DRAW_MAPPED,
     [](auto& t, auto& c) {
       return each([&](unsigned i) { return texelOf(1 + i, mad(t, c[21 + i], c[25 + i]))[i]; });
     }},
    {INTERNAL_DRAW_DEPTH, [](auto& t, auto& c) { return mad(t, c[21], c[22]); }},
};

TEST(InternalShaders, ComputeTheirFormulas) {
  for (const auto generation : {chip::Generation::tavik, chip::Generation::ferron, chip::Generation::quisk}) {
    TestContext context;
    LockstepTextures textures(context.get());
    PixelShaderState state = {};
    context->chipContext.pixelShader = &state;
    for (const auto& [shader, formula] : formulas) {
      context->chipContext.flags = generation == chip::Generation::tavik    ? 0
                                   : generation == chip::Generation::ferron ? CHIP_FERRON
                                                                            : CHIP_FERRON | CHIP_QUISK;
      ProgramPrivateData* record = internalShader(context.get(), shader);
      ASSERT_NE(record, nullptr);
      EXPECT_EQ(internalShader(context.get(), shader), record);
      const Vector4 wanted = formula(texelOf(0, inputs.texCoords[0]), inputs.constants);
      FragmentResult expected = {};
      expected.colours[0] = shader == INTERNAL_DRAW_DEPTH ? inputs.constants[23] : wanted;
      if (shader == INTERNAL_DRAW_DEPTH) expected.depth = wanted[0];
      RecordRunner runner(context.get(), record->stream.program(), generation, record);
      EXPECT_EQ(difference(expected, runner.runOnChip(inputs), 2e-3), "") << shader;
    }
    __glZOXDestroyInternalShaders(context.get());
    for (const ProgramPrivateData* record : state.internal) EXPECT_EQ(record, nullptr);
    context->chipContext.pixelShader = nullptr;
  }
}

TEST(InternalShaders, AreCompiledForDrawables) {
  GLDrawable drawable = {};
  drawable.malloc = std::malloc;
  drawable.calloc = std::calloc;
  drawable.free = std::free;
  __glZOXCompileBlitPixelShader(&drawable);
  for (const DrawableShader shader : {INTERNAL_BLIT_COLOR, INTERNAL_BLIT_DEPTH, INTERNAL_SOLID_COLOR})
    EXPECT_GT(internalShader(&drawable, shader)->shader.layout[LAYOUT_PLAIN].aluCount, 0u);
  __glZOXDestroyDrawablePrivateShaders(&drawable);
  EXPECT_EQ(drawable.chip.programs[INTERNAL_BLIT_COLOR], nullptr);
}

}  // namespace
