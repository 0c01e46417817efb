// Blending in software: each factor and each equation is a procedure of its own, chosen when the state changes.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/swrast/raster_procs.h"

namespace {

// Blend factors. `c` is the channel that is multiplied.
struct Factors {
  float inverse[4], constant[4];  // copies: the compiler must assume that `term` aliases the records

  Factors(const ContextRecord* ctx, const ColorBufferRecord* buffer) {
    std::copy_n(buffer->inverseScale, 4, inverse);
    std::copy_n(ctx->attribs.colorBuffer.blendColor, 4, constant);
  }
  float zero(int, const float*, const float*) const { return 0; }
  float one(int, const float*, const float*) const { return 1; }
  float sourceColor(int c, const float* source, const float*) const { return source[c] * inverse[c]; }
  float destinationColor(int c, const float*, const float* destination) const { return destination[c] * inverse[c]; }
  float sourceAlpha(int, const float* source, const float*) const { return source[3] * inverse[3]; }
  float destinationAlpha(int, const float*, const float* destination) const { return destination[3] * inverse[3]; }
  float constantColor(int c, const float*, const float*) const { return constant[c]; }
  float constantAlpha(int, const float*, const float*) const { return constant[3]; }
  float saturate(int c, const float* source, const float* destination) const {
    return c == ALPHA ? 1 : std::min(source[3] * inverse[3], 1 - destination[3] * inverse[3]);
  }
};
using Factor = float (Factors::*)(int channel, const float* source, const float* destination) const;

template <Factor factor, bool complement, int first, int end>
void weigh(ContextRecord* ctx, ColorBufferRecord* buffer, const float (*value)[4], const float (*source)[4],
           const float (*destination)[4], float (*__restrict term)[4], int count) {
  const Factors factors(ctx, buffer);
  for (int i = 0; i < count; ++i)
    for (int c = first; c < end; ++c) {
      const float f = (factors.*factor)(c, source[i], destination[i]);
      term[i][c] = (complement ? 1 - f : f) * value[i][c];
    }
}
// Multiply all channels of a row's colours by a blend factor, or only alpha. For alpha, a colour factor equals the
// corresponding alpha factor.
constexpr BlendFactorProc __glBlendFactorZero = weigh<&Factors::zero, false, 0, 4>,
                          __glBlendFactorOne = weigh<&Factors::one, false, 0, 4>,
                          __glBlendFactorSrcColor = weigh<&Factors::sourceColor, false, 0, 4>,
                          __glBlendFactorOneMinusSrcColor = weigh<&Factors::sourceColor, true, 0, 4>,
                          __glBlendFactorDstColor = weigh<&Factors::destinationColor, false, 0, 4>,
                          __glBlendFactorOneMinusDstColor = weigh<&Factors::destinationColor, true, 0, 4>,
                          __glBlendFactorSrcAlpha = weigh<&Factors::sourceAlpha, false, 0, 4>,
                          __glBlendFactorOneMinusSrcAlpha = weigh<&Factors::sourceAlpha, true, 0, 4>,
                          __glBlendFactorDstAlpha = weigh<&Factors::destinationAlpha, false, 0, 4>,
                          __glBlendFactorOneMinusDstAlpha = weigh<&Factors::destinationAlpha, true, 0, 4>,
                          __glBlendFactorSrcAlphaSaturate = weigh<&Factors::saturate, false, 0, 4>,
                          __glBlendFactorConstantColor = weigh<&Factors::constantColor, false, 0, 4>,
                          __glBlendFactorOneMinusConstantColor = weigh<&Factors::constantColor, true, 0, 4>,
                          __glBlendFactorConstantAlpha = weigh<&Factors::constantAlpha, false, 0, 4>,
                          __glBlendFactorOneMinusConstantAlpha = weigh<&Factors::constantAlpha, true, 0, 4>,
                          __glBlendAlphaFactorZero = weigh<&Factors::zero, false, 3, 4>,
                          __glBlendAlphaFactorOne = weigh<&Factors::one, false, 3, 4>,
                          __glBlendAlphaFactorSrc = weigh<&Factors::sourceAlpha, false, 3, 4>,
                          __glBlendAlphaFactorOneMinusSrc = weigh<&Factors::sourceAlpha, true, 3, 4>,
                          __glBlendAlphaFactorDst = weigh<&Factors::destinationAlpha, false, 3, 4>,
                          __glBlendAlphaFactorOneMinusDst = weigh<&Factors::destinationAlpha, true, 3, 4>,
                          __glBlendAlphaFactorConstant = weigh<&Factors::constantAlpha, false, 3, 4>,
                          __glBlendAlphaFactorOneMinusConstant = weigh<&Factors::constantAlpha, true, 3, 4>;

constexpr struct FactorRow {
  GLenum factor;
  BlendFactorProc rgb, alpha;
  bool readsDestination, alphaReadsDestination;
} factorRows[] = {
    {GL_ZERO, __glBlendFactorZero, __glBlendAlphaFactorZero},
    {GL_ONE, __glBlendFactorOne, __glBlendAlphaFactorOne},
    {GL_SRC_COLOR, __glBlendFactorSrcColor, __glBlendAlphaFactorSrc},
    {GL_ONE_MINUS_SRC_COLOR, __glBlendFactorOneMinusSrcColor, __glBlendAlphaFactorOneMinusSrc},
    {GL_DST_COLOR, __glBlendFactorDstColor, __glBlendAlphaFactorDst, true, true},
    {GL_ONE_MINUS_DST_COLOR, __glBlendFactorOneMinusDstColor, __glBlendAlphaFactorOneMinusDst, true, true},
    {GL_SRC_ALPHA, __glBlendFactorSrcAlpha, __glBlendAlphaFactorSrc},
    {GL_ONE_MINUS_SRC_ALPHA, __glBlendFactorOneMinusSrcAlpha, __glBlendAlphaFactorOneMinusSrc},
    {GL_DST_ALPHA, __glBlendFactorDstAlpha, __glBlendAlphaFactorDst, true, true},
    {GL_ONE_MINUS_DST_ALPHA, __glBlendFactorOneMinusDstAlpha, __glBlendAlphaFactorOneMinusDst, true, true},
    {GL_SRC_ALPHA_SATURATE, __glBlendFactorSrcAlphaSaturate, __glBlendAlphaFactorOne, true},
    {GL_CONSTANT_COLOR, __glBlendFactorConstantColor, __glBlendAlphaFactorConstant},
    {GL_ONE_MINUS_CONSTANT_COLOR, __glBlendFactorOneMinusConstantColor, __glBlendAlphaFactorOneMinusConstant},
    {GL_CONSTANT_ALPHA, __glBlendFactorConstantAlpha, __glBlendAlphaFactorConstant},
    {GL_ONE_MINUS_CONSTANT_ALPHA, __glBlendFactorOneMinusConstantAlpha, __glBlendAlphaFactorOneMinusConstant},
};

const FactorRow* rowOf(GLenum factor) {
  const auto row = std::find_if(std::begin(factorRows), std::end(factorRows),
                                [factor](const FactorRow& row) { return row.factor == factor; });
  return row == std::end(factorRows) ? nullptr : row;
}

constexpr auto add = [](float s, float d) { return s + d; };
constexpr auto subtract = [](float s, float d) { return s - d; };
constexpr auto reverseSubtract = [](float s, float d) { return d - s; };
constexpr auto minimum = [](float s, float d) { return std::min(s, d); };
constexpr auto maximum = [](float s, float d) { return std::max(s, d); };

template <auto combine, int first, int end>
void equation(ContextRecord*, const float (*source)[4], const float (*destination)[4], float (*__restrict result)[4],
              int count) {
  for (int i = 0; i < count; ++i)
    for (int c = first; c < end; ++c) result[i][c] = combine(source[i][c], destination[i][c]);
}

constexpr BlendEquationProc __glBlendEquationAdd = equation<add, 0, 4>, __glBlendEquationMin = equation<minimum, 0, 4>,
                            __glBlendEquationMax = equation<maximum, 0, 4>,
                            __glBlendEquationSubtract = equation<subtract, 0, 4>,
                            __glBlendEquationReverseSubtract = equation<reverseSubtract, 0, 4>,
                            __glBlendAlphaEquationAdd = equation<add, 3, 4>,
                            __glBlendAlphaEquationMin = equation<minimum, 3, 4>,
                            __glBlendAlphaEquationMax = equation<maximum, 3, 4>,
                            __glBlendAlphaEquationSubtract = equation<subtract, 3, 4>,
                            __glBlendAlphaEquationReverseSubtract = equation<reverseSubtract, 3, 4>;

constexpr struct {
  GLenum equation;
  BlendEquationProc rgb, alpha;
} equationRows[] = {
    {GL_FUNC_ADD, __glBlendEquationAdd, __glBlendAlphaEquationAdd},
    {GL_MIN, __glBlendEquationMin, __glBlendAlphaEquationMin},
    {GL_MAX, __glBlendEquationMax, __glBlendAlphaEquationMax},
    {GL_FUNC_SUBTRACT, __glBlendEquationSubtract, __glBlendAlphaEquationSubtract},
    {GL_FUNC_REVERSE_SUBTRACT, __glBlendEquationReverseSubtract, __glBlendAlphaEquationReverseSubtract}};

// GL_MIN and GL_MAX compare the colours without factors.
bool ignoresFactors(GLenum mode) { return mode == GL_MIN || mode == GL_MAX; }

}  // namespace

extern "C" {

void __glBlendColors(ContextRecord* ctx, ColorBufferRecord* buffer, const float (*source)[4],
                     const float (*destination)[4], float (*result)[4], int count) {
  const ContextProcTable& procs = ctx->procs;
  float from[blendedAtOnce][4], to[blendedAtOnce][4];
  procs.blendSourceRGB(ctx, buffer, source, source, destination, from, count);
  procs.blendSourceAlpha(ctx, buffer, source, source, destination, from, count);
  procs.blendDestinationRGB(ctx, buffer, destination, source, destination, to, count);
  procs.blendDestinationAlpha(ctx, buffer, destination, source, destination, to, count);
  procs.blendEquationRGB(ctx, from, to, result, count);
  procs.blendEquationAlpha(ctx, from, to, result, count);
  if (buffer->isFloat) return;
  float scale[4];
  std::copy_n(buffer->scale, 4, scale);
  for (int i = 0; i < count; ++i)
    for (int c = 0; c < 4; ++c) result[i][c] = result[i][c] > 0 ? std::min(result[i][c], scale[c]) : 0;
}

void __glBlendNop(ContextRecord*, ColorBufferRecord*, const float (*)[4], const float (*)[4], float (*)[4], int) {}

void __glBlendFragment(ContextRecord* ctx, ColorBufferRecord* buffer, FragmentRecord* fragment,
                       const float (*source)[4], float (*result)[4]) {
  float destination[1][4];
  buffer->fetchForBlend(ctx, buffer, fragment->x, fragment->y, destination[0]);
  ctx->procs.blendColor(ctx, buffer, source, destination, result, 1);
}

// The destination has no effect and is not read.
void __glBlendFragmentNoDst(ContextRecord* ctx, ColorBufferRecord* buffer, FragmentRecord*, const float (*source)[4],
                            float (*result)[4]) {
  ctx->procs.blendSourceRGB(ctx, buffer, source, source, source, result, 1);
  ctx->procs.blendSourceAlpha(ctx, buffer, source, source, source, result, 1);
}

void __glGenericPickBlendProcs(ContextRecord* ctx) {
  ContextProcTable& procs = ctx->procs;
  procs.blendFragment = __glBlendFragment;
  procs.blendColor = __glBlendNop;
  if (!ctx->attribs.enables.flags[ENABLE_BLEND]) return;
  procs.blendColor = __glBlendColors;
  const ColorBufferAttribs& state = ctx->attribs.colorBuffer;
  const FactorRow *sourceRGB = rowOf(state.blendSrcRGB), *sourceAlpha = rowOf(state.blendSrcAlpha);
  const auto weighBy = [](GLenum rgb, GLenum alpha, BlendFactorProc& rgbSlot, BlendFactorProc& alphaSlot) {
    const FactorRow *const colors = rowOf(rgb), *const alphas = rowOf(alpha);
    if (colors) rgbSlot = colors->rgb;
    if (alphas) alphaSlot = alphas == colors ? nop : alphas->alpha;
  };
  const auto factorOf = [](GLenum equation, GLenum factor) { return ignoresFactors(equation) ? GL_ONE : factor; };
  weighBy(factorOf(state.blendEquationRGB, state.blendSrcRGB), factorOf(state.blendEquationAlpha, state.blendSrcAlpha),
          procs.blendSourceRGB, procs.blendSourceAlpha);
  weighBy(factorOf(state.blendEquationRGB, state.blendDstRGB), factorOf(state.blendEquationAlpha, state.blendDstAlpha),
          procs.blendDestinationRGB, procs.blendDestinationAlpha);
  for (const auto& row : equationRows) {
    if (row.equation == state.blendEquationRGB) procs.blendEquationRGB = row.rgb;
    if (row.equation == state.blendEquationAlpha) procs.blendEquationAlpha = row.alpha;
  }
  if (state.blendEquationRGB == state.blendEquationAlpha) procs.blendEquationAlpha = nop;

  const bool replaces = state.blendDstRGB == GL_ZERO && state.blendDstAlpha == GL_ZERO &&
                        state.blendEquationRGB == GL_FUNC_ADD && state.blendEquationAlpha == GL_FUNC_ADD;
  const bool reads = (sourceRGB && sourceRGB->readsDestination) || (sourceAlpha && sourceAlpha->alphaReadsDestination);
  if (replaces && !reads) procs.blendFragment = __glBlendFragmentNoDst;
}

}  // extern "C"
