// Blending in software: each factor and each equation is a procedure of its own, chosen when the state changes.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/swrast/raster_procs.h"

namespace {

// What a term is multiplied by. `c` is the channel that it stands in.
struct Factors {
  const ContextRecord* ctx;
  const ColorBufferRecord* buffer;
  const float *source, *destination;

  float zero(int) const { return 0; }
  float one(int) const { return 1; }
  float sourceColor(int c) const { return source[c] * buffer->inverseScale[c]; }
  float destinationColor(int c) const { return destination[c] * buffer->inverseScale[c]; }
  float sourceAlpha(int) const { return sourceColor(3); }
  float destinationAlpha(int) const { return destinationColor(3); }
  float constantColor(int c) const { return ctx->attribs.colorBuffer.blendColor[c]; }
  float constantAlpha(int) const { return constantColor(3); }
  float saturate(int) const { return std::min(sourceColor(3), 1 - destinationColor(3)); }
};
using Factor = float (Factors::*)(int channel) const;

template <Factor factor, bool complement, int first, int end>
void weigh(ContextRecord* ctx, ColorBufferRecord* buffer, const float value[4], const float source[4],
           const float destination[4], float term[4]) {
  const Factors factors = {ctx, buffer, source, destination};
  for (int c = first; c < end; ++c) {
    const float f = (factors.*factor)(c);
    term[c] = (complement ? 1 - f : f) * value[c];
  }
}
// Each weighs the colour or the alpha of a value.
constexpr BlendFactorProc __glBlendFactorZero = weigh<&Factors::zero, false, 0, 3>,
                          __glBlendFactorOne = weigh<&Factors::one, false, 0, 3>,
                          __glBlendFactorSrcColor = weigh<&Factors::sourceColor, false, 0, 3>,
                          __glBlendFactorOneMinusSrcColor = weigh<&Factors::sourceColor, true, 0, 3>,
                          __glBlendFactorDstColor = weigh<&Factors::destinationColor, false, 0, 3>,
                          __glBlendFactorOneMinusDstColor = weigh<&Factors::destinationColor, true, 0, 3>,
                          __glBlendFactorSrcAlpha = weigh<&Factors::sourceAlpha, false, 0, 3>,
                          __glBlendFactorOneMinusSrcAlpha = weigh<&Factors::sourceAlpha, true, 0, 3>,
                          __glBlendFactorDstAlpha = weigh<&Factors::destinationAlpha, false, 0, 3>,
                          __glBlendFactorOneMinusDstAlpha = weigh<&Factors::destinationAlpha, true, 0, 3>,
                          __glBlendFactorSrcAlphaSaturate = weigh<&Factors::saturate, false, 0, 3>,
                          __glBlendFactorConstantColor = weigh<&Factors::constantColor, false, 0, 3>,
                          __glBlendFactorOneMinusConstantColor = weigh<&Factors::constantColor, true, 0, 3>,
                          __glBlendFactorConstantAlpha = weigh<&Factors::constantAlpha, false, 0, 3>,
                          __glBlendFactorOneMinusConstantAlpha = weigh<&Factors::constantAlpha, true, 0, 3>,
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
constexpr auto least = [](float s, float d) { return std::min(s, d); };
constexpr auto most = [](float s, float d) { return std::max(s, d); };

template <auto combine, int first, int end>
void equation(ContextRecord*, const float source[4], const float destination[4], float result[4]) {
  for (int c = first; c < end; ++c) result[c] = combine(source[c], destination[c]);
}

constexpr BlendEquationProc __glBlendEquationAdd = equation<add, 0, 3>, __glBlendEquationMin = equation<least, 0, 3>,
                            __glBlendEquationMax = equation<most, 0, 3>,
                            __glBlendEquationSubtract = equation<subtract, 0, 3>,
                            __glBlendEquationReverseSubtract = equation<reverseSubtract, 0, 3>,
                            __glBlendAlphaEquationAdd = equation<add, 3, 4>,
                            __glBlendAlphaEquationMin = equation<least, 3, 4>,
                            __glBlendAlphaEquationMax = equation<most, 3, 4>,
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

// The smaller or the larger colour is that of the colours themselves.
bool ignoresFactors(GLenum mode) { return mode == GL_MIN || mode == GL_MAX; }

}  // namespace

extern "C" {

void __glBlendColors(ContextRecord* ctx, ColorBufferRecord* buffer, const float source[4], const float destination[4],
                     float result[4]) {
  const ContextProcTable& procs = ctx->procs;
  float from[4], to[4];
  procs.blendSourceRGB(ctx, buffer, source, source, destination, from);
  procs.blendSourceAlpha(ctx, buffer, source, source, destination, from);
  procs.blendDestinationRGB(ctx, buffer, destination, source, destination, to);
  procs.blendDestinationAlpha(ctx, buffer, destination, source, destination, to);
  procs.blendEquationRGB(ctx, from, to, result);
  procs.blendEquationAlpha(ctx, from, to, result);
  if (buffer->isFloat) return;
  for (int c = 0; c < 4; ++c) result[c] = result[c] > 0 ? std::min(result[c], buffer->scale[c]) : 0;
}

void __glBlendNop(ContextRecord*, ColorBufferRecord*, const float[4], const float[4], float[4]) {}

void __glBlendFragment(ContextRecord* ctx, ColorBufferRecord* buffer, FragmentRecord* fragment, const float source[4],
                       float result[4]) {
  float destination[4];
  buffer->fetchForBlend(ctx, buffer, fragment->x, fragment->y, destination);
  ctx->procs.blendColor(ctx, buffer, source, destination, result);
}

// What lies in the buffer does not matter, and is not read.
void __glBlendFragmentNoDst(ContextRecord* ctx, ColorBufferRecord* buffer, FragmentRecord*, const float source[4],
                            float result[4]) {
  ctx->procs.blendSourceRGB(ctx, buffer, source, source, nullptr, result);
  ctx->procs.blendSourceAlpha(ctx, buffer, source, source, nullptr, result);
}

void __glGenericPickBlendProcs(ContextRecord* ctx) {
  ContextProcTable& procs = ctx->procs;
  procs.blendFragment = __glBlendFragment;
  procs.blendColor = __glBlendNop;
  if (!ctx->attribs.enables.flags[ENABLE_BLEND]) return;
  procs.blendColor = __glBlendColors;
  const ColorBufferAttribs& state = ctx->attribs.colorBuffer;
  const FactorRow *sourceRGB = rowOf(state.blendSrcRGB), *sourceAlpha = rowOf(state.blendSrcAlpha),
                  *destinationRGB = rowOf(state.blendDstRGB), *destinationAlpha = rowOf(state.blendDstAlpha);
  if (sourceRGB) procs.blendSourceRGB = sourceRGB->rgb;
  if (sourceAlpha) procs.blendSourceAlpha = sourceAlpha->alpha;
  if (destinationRGB) procs.blendDestinationRGB = destinationRGB->rgb;
  if (destinationAlpha) procs.blendDestinationAlpha = destinationAlpha->alpha;
  for (const auto& row : equationRows) {
    if (row.equation == state.blendEquationRGB) procs.blendEquationRGB = row.rgb;
    if (row.equation == state.blendEquationAlpha) procs.blendEquationAlpha = row.alpha;
  }
  if (ignoresFactors(state.blendEquationRGB)) procs.blendSourceRGB = procs.blendDestinationRGB = __glBlendFactorOne;
  if (ignoresFactors(state.blendEquationAlpha))
    procs.blendSourceAlpha = procs.blendDestinationAlpha = __glBlendAlphaFactorOne;

  const bool replaces = state.blendDstRGB == GL_ZERO && state.blendDstAlpha == GL_ZERO &&
                        state.blendEquationRGB == GL_FUNC_ADD && state.blendEquationAlpha == GL_FUNC_ADD;
  const bool reads = (sourceRGB && sourceRGB->readsDestination) || (sourceAlpha && sourceAlpha->alphaReadsDestination);
  if (replaces && !reads) procs.blendFragment = __glBlendFragmentNoDst;
}

}  // extern "C"
