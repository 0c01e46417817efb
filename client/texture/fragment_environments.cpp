// Software texture environments, which combine a texel with the fragment's colour. Colours are in the draw buffer's
// scale, texels in the range 0 to 1.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/entry/buffer_record.h"
#include "client/core/gl_zox.h"
#include "client/texture/combiner_functions.h"
#include "client/texture/texture_fragments.h"

namespace {

// Channels of a base format: red, green and blue together, and alpha.
struct Channels {
  bool rgb, alpha;
};
enum Base { A, RGB, RGBA, L, LA, I };
constexpr Channels channelsOf(Base base) { return {base != A, base != RGB && base != L}; }

const TexEnvRecord& environmentOf(const ContextRecord* ctx) {
  return ctx->attribs.texture.unit[ctx->attribs.texture.activeUnit].env;
}

// Filters have already copied luminance and intensity to the other channels of `texel`.
template <Base base>
void modulate(float color[4], const float texel[4]) {
  constexpr Channels has = channelsOf(base);
  for (int i = has.rgb ? 0 : 3; i < (has.alpha ? 4 : 3); i++) color[i] *= texel[i];
}

template <Base base>
void replace(const float* scale, float color[4], const float texel[4]) {
  constexpr Channels has = channelsOf(base);
  for (int i = has.rgb ? 0 : 3; i < (has.alpha ? 4 : 3); i++) color[i] = texel[i] * scale[i];
}

// Intensity also blends alpha. The alpha of other formats is multiplied.
template <Base base>
void blend(ContextRecord* ctx, const float* scale, float color[4], const float texel[4]) {
  const float* constant = environmentOf(ctx).color;
  for (int i = base == A ? 3 : 0; i < (base == I ? 4 : base == A ? 0 : 3); i++)
    color[i] = (1 - texel[i]) * color[i] + texel[i] * constant[i] * scale[i];
  if (channelsOf(base).alpha && base != I) color[3] *= texel[3];
}

void decal(const float* scale, float color[4], const float texel[4]) {
  for (int i = 0; i < 3; i++) color[i] = (1 - texel[3]) * color[i] + texel[3] * texel[i] * scale[i];
}

template <Base base>
void add(const float* scale, float color[4], const float texel[4]) {
  for (int i = 0; i < (base == I ? 4 : 3); i++) color[i] += texel[i] * scale[i];
  if (channelsOf(base).alpha && base != I) color[3] *= texel[3];
  for (int i = 0; i < 4; i++) color[i] = std::min(color[i], scale[i]);
}

struct Color {
  float c[4];
};

// The texel as a source of combiners: missing colours are 0, missing alpha is 1.
Color expanded(const float* scale, GLenum baseFormat, const float texel[4]) {
  switch (baseFormat) {
    case GL_ALPHA:
      return {0, 0, 0, texel[3] * scale[3]};
    case GL_RGB:
      return {texel[0] * scale[0], texel[1] * scale[1], texel[2] * scale[2], scale[3]};
    case GL_RGBA:
      return {texel[0] * scale[0], texel[1] * scale[1], texel[2] * scale[2], texel[3] * scale[3]};
    case GL_LUMINANCE:
      return {texel[0] * scale[0], texel[0] * scale[0], texel[0] * scale[0], scale[3]};
    case GL_LUMINANCE_ALPHA:
      return {texel[0] * scale[0], texel[0] * scale[0], texel[0] * scale[0], texel[3] * scale[3]};
    case GL_INTENSITY:
      return {texel[0] * scale[0], texel[0] * scale[0], texel[0] * scale[0], texel[0] * scale[0]};
    default:
      return {0, 0, 0, scale[3]};
  }
}

// Opaque black if the unit has no texture.
Color sampledColor(ContextRecord* ctx, const float* scale, int unit) {
  const TextureObject* texture = ctx->texture.unit[unit].current;
  if (!texture) return {0, 0, 0, scale[3]};
  float texel[4] = {0, 0, 0, 1};
  sampleUnit(ctx, unit, texel);
  return expanded(scale, texture->samplingFormat, texel);
}

struct Sources {
  ContextRecord* ctx;
  const float* scale;
  Color texture, previous;

  // False: invalid source.
  bool find(GLenum source, Color& out) const {
    const float* constant = environmentOf(ctx).color;
    if (source >= GL_TEXTURE0 && source <= GL_TEXTURE7) {
      out = sampledColor(ctx, scale, static_cast<int>(source - GL_TEXTURE0));
      return true;
    }
    switch (source) {
      case GL_TEXTURE:
        out = texture;
        return true;
      case GL_CONSTANT:
        for (int i = 0; i < 4; i++) out.c[i] = constant[i] * scale[i];
        return true;
      case GL_PRIMARY_COLOR:
        std::copy_n(ctx->soft.span.textured.primary, 4, out.c);
        return true;
      case GL_SECONDARY_COLOR_ZOX:
        std::copy_n(ctx->soft.span.textured.secondary, 4, out.c);
        return true;
      case GL_PREVIOUS:
        out = previous;
        return true;
      case GL_ONE:
        std::copy_n(scale, 4, out.c);
        return true;
      case GL_ZERO:
        out = {};
        return true;
      default:
        return false;
    }
  }
};

// Applies an operand to red, green and blue of an argument.
void applyOperand(const float* scale, GLenum operand, const Color& from, Color& argument) {
  for (int i = 0; i < 3; i++) {
    const float alpha = from.c[3] / scale[3] * scale[i];
    argument.c[i] = operand == GL_SRC_COLOR             ? from.c[i]
                    : operand == GL_ONE_MINUS_SRC_COLOR ? scale[i] - from.c[i]
                    : operand == GL_SRC_ALPHA           ? alpha
                                                        : scale[i] - alpha;
  }
}

// Evaluates a function for one channel. False: invalid, or a dot product.
constexpr bool combine(GLenum function, float scale, float a, float b, float c, float& result) {
  switch (function) {
    case GL_REPLACE:
      result = a;
      return true;
    case GL_MODULATE:
      result = a * b / scale;
      return true;
    case GL_ADD:
      result = a + b;
      return true;
    case GL_ADD_SIGNED:
      result = a + b - 0.5f * scale;
      return true;
    case GL_INTERPOLATE:
      result = (a * c + b * (scale - c)) / scale;
      return true;
    case GL_SUBTRACT:
      result = a - b;
      return true;
    case GL_MODULATE_ADD_ZOX:
      result = a * c / scale + b;
      return true;
    case GL_MODULATE_SIGNED_ADD_ZOX:
      result = a * c / scale + b - 0.5f * scale;
      return true;
    case GL_MODULATE_SUBTRACT_ZOX:
      result = a * c / scale - b;
      return true;
    default:
      return false;
  }
}

constexpr bool isDot(GLenum function) {
  return function == GL_DOT3_RGB || function == GL_DOT3_RGBA || function == GL_DOT3_RGB_EXT ||
         function == GL_DOT3_RGBA_EXT;
}
static_assert(eachCombiner([](GLenum function) {
  float result = 0;
  return isDot(function) || combine(function, 1, 0, 0, 0, result);
}));

void evaluateCombiner(const float* scale, const TexEnvRecord& env, const Sources& sources, float result[4]) {
  Color argument[3], combined;
  for (int i = 0; i < 3; i++) {
    Color rgb, alpha;
    if (!sources.find(env.sourceRGB[i], rgb) || !sources.find(env.sourceAlpha[i], alpha)) return;
    applyOperand(scale, env.operandRGB[i], rgb, argument[i]);
    argument[i].c[3] = env.operandAlpha[i] == GL_SRC_ALPHA ? alpha.c[3] : scale[3] - alpha.c[3];
  }
  const auto& [a, b, c] = argument;
  const bool ownScale = env.combineRGB != GL_DOT3_RGB_EXT && env.combineRGB != GL_DOT3_RGBA_EXT;
  const float rgbScale = ownScale ? env.rgbScale : 1;
  float dot = 0;
  for (int i = 0; i < 3; i++) dot += 4 * (a.c[i] / scale[i] - 0.5f) * (b.c[i] / scale[i] - 0.5f);
  for (int i = 0; i < 3; i++) {
    if (isDot(env.combineRGB))
      combined.c[i] = dot * scale[i];
    else if (!combine(env.combineRGB, scale[i], a.c[i], b.c[i], c.c[i], combined.c[i]))
      return;
    combined.c[i] *= rgbScale;
  }
  if (env.combineRGB == GL_DOT3_RGBA || env.combineRGB == GL_DOT3_RGBA_EXT)
    combined.c[3] = dot * scale[3] * rgbScale;
  else if (!combine(env.combineAlpha, scale[3], a.c[3], b.c[3], c.c[3], combined.c[3]))
    return;
  else
    combined.c[3] *= env.alphaScale;
  for (int i = 0; i < 4; i++) result[i] = std::clamp(combined.c[i], 0.0f, scale[i]);
}

void combineTexel(ContextRecord* ctx, const float* scale, GLenum baseFormat, float color[4], const float texel[4]) {
  const Color fragment{color[0], color[1], color[2], color[3]};
  evaluateCombiner(scale, environmentOf(ctx), {ctx, scale, expanded(scale, baseFormat, texel), fragment}, color);
}

constexpr float unscaled[4] = {1, 1, 1, 1};  // scale if there is no draw buffer

}  // namespace

extern "C" {

#define ENVIRONMENT(name, body)                                                                    \
  void name(ContextRecord* ctx, ColorBufferRecord* buffer, float color[4], const float texel[4]) { \
    [[maybe_unused]] const float* const scale = buffer ? buffer->scale : unscaled;                 \
    body;                                                                                          \
  }
#define MODULATE_AND_REPLACE(base)                                          \
  ENVIRONMENT(__glTextureModulate##base, modulate<base>(color, texel))      \
  ENVIRONMENT(__glTextureReplace##base, replace<base>(scale, color, texel)) \
  ENVIRONMENT(__glTextureBlend##base, (blend<base>(ctx, scale, color, texel)))
#define ADDITION(base) ENVIRONMENT(__glTextureAdd##base, add<base>(scale, color, texel))
#define COMBINATION(base, format) ENVIRONMENT(__glTextureCombine##base, combineTexel(ctx, scale, format, color, texel))

MODULATE_AND_REPLACE(A)
MODULATE_AND_REPLACE(RGB)
MODULATE_AND_REPLACE(RGBA)
MODULATE_AND_REPLACE(L)
MODULATE_AND_REPLACE(LA)
MODULATE_AND_REPLACE(I)
ADDITION(RGB)
ADDITION(RGBA)
ADDITION(L)
ADDITION(LA)
ADDITION(I)
COMBINATION(A, GL_ALPHA)
COMBINATION(RGB, GL_RGB)
COMBINATION(RGBA, GL_RGBA)
COMBINATION(L, GL_LUMINANCE)
COMBINATION(LA, GL_LUMINANCE_ALPHA)
COMBINATION(I, GL_INTENSITY)
ENVIRONMENT(__glTextureDecalRGB, replace<RGB>(scale, color, texel))
ENVIRONMENT(__glTextureDecalRGBA, decal(scale, color, texel))

#undef COMBINATION
#undef ADDITION
#undef MODULATE_AND_REPLACE
#undef ENVIRONMENT

}  // extern "C"
