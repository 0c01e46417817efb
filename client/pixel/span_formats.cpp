// Converts pixel formats to RGBA and back. In between, colours run from 0 to the maximum of the draw buffer's channels;
// the variants named NS are not scaled and use 0 to 1.
#include <algorithm>
#include <cstring>

#include "client/pixel/buffer_scale.h"
#include "client/pixel/span_procs.h"

namespace {

struct Color {
  float channel[4];
};

// `convert(group)` returns the colour of one pixel.
template <int components>
void expand(const PixelSpanInfo* info, const void* in, void* out, const float* scale, auto convert) {
  const float* __restrict from = static_cast<const float*>(in);
  float* __restrict to = static_cast<float*>(out);
  for (int i = 0; i < info->rowWidth; ++i, from += components, to += 4) {
    const Color color = convert(from);
    for (int c = 0; c < 4; ++c) to[c] = color.channel[c] * scale[c];
  }
}

// Extracts the channels of a format, in its order. Without a scale the values are copied bit by bit: a multiplication
// by 1 could change a NaN.
template <bool scaled, int... channels>
void reduce(const ContextRecord* ctx, const PixelSpanInfo* info, const void* in, void* out) {
  const float* scale = scaled ? inverseBufferScale(ctx) : ones;
  const float* __restrict from = static_cast<const float*>(in);
  float* __restrict to = static_cast<float*>(out);
  for (int i = 0; i < info->rowWidth; ++i, from += 4) {
    if constexpr (scaled)
      ((*to++ = from[channels] * scale[channels]), ...);
    else
      (std::memcpy(to++, from + channels, sizeof(float)), ...);
  }
}

void scaleChannels(const PixelSpanInfo* info, const void* in, void* out, const float* scale) {
  expand<4>(info, in, out, scale, [](const float* c) { return Color{c[0], c[1], c[2], c[3]}; });
}

// The sum of red, green and blue, then alpha if the format has it. They are clamped here: a negative channel takes away
// from the sum.
template <bool withAlpha>
void reduceToLuminance(const ContextRecord* ctx, const PixelSpanInfo* info, const void* in, void* out) {
  const float* const scale = inverseBufferScale(ctx);
  const bool anyValue = takesAnyColor(ctx, *info);
  const auto limited = [anyValue](float value) { return anyValue ? value : std::clamp(value, 0.0f, 1.0f); };
  const auto* from = static_cast<const float*>(in);
  auto* to = static_cast<float*>(out);
  for (int i = 0; i < info->rowWidth; ++i, from += 4) {
    *to++ = limited(from[0] * scale[0] + from[1] * scale[1] + from[2] * scale[2]);
    if (withAlpha) *to++ = limited(from[3] * scale[3]);
  }
}

}  // namespace

#define SPAN(name, action) \
  void name(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) { action; }
#define EXPAND_TO(name, components, scale, ...) \
  SPAN(name, (expand<components>(info, in, out, scale, [](const float* c) { return Color{__VA_ARGS__}; })))
#define EXPAND(name, components, ...)                        \
  EXPAND_TO(name, components, bufferScale(ctx), __VA_ARGS__) \
  EXPAND_TO(name##NS, components, ones, __VA_ARGS__)
#define REDUCE(name, ...)                                     \
  SPAN(name, (reduce<true, __VA_ARGS__>(ctx, info, in, out))) \
  SPAN(name##NS, (reduce<false, __VA_ARGS__>(ctx, info, in, out)))

extern "C" {
EXPAND(__glSpanExpandRed, 1, c[0], 0, 0, 1)
EXPAND(__glSpanExpandGreen, 1, 0, c[0], 0, 1)
EXPAND(__glSpanExpandBlue, 1, 0, 0, c[0], 1)
EXPAND(__glSpanExpandAlpha, 1, 0, 0, 0, c[0])
EXPAND(__glSpanExpandRGB, 3, c[0], c[1], c[2], 1)
EXPAND(__glSpanExpandBGR, 3, c[2], c[1], c[0], 1)
EXPAND(__glSpanExpandLuminance, 1, c[0], c[0], c[0], 1)
EXPAND(__glSpanExpandLuminanceAlpha, 2, c[0], c[0], c[0], c[1])
EXPAND(__glSpanExpandRedAlpha, 2, c[0], 0, 0, c[1])
EXPAND(__glSpanExpandIntensity, 1, c[0], c[0], c[0], c[0])
EXPAND_TO(__glSpanExpandRedGreen, 2, bufferScale(ctx), c[0], c[1], 0, 0)  // alpha is 0 here only
EXPAND_TO(__glSpanExpandRedGreenNS, 2, ones, c[0], c[1], 0, 1)

EXPAND_TO(__glSpanScaleRGBA, 4, bufferScale(ctx), c[0], c[1], c[2], c[3])
EXPAND_TO(__glSpanScaleABGR, 4, bufferScale(ctx), c[3], c[2], c[1], c[0])
EXPAND_TO(__glSpanScaleBGRA, 4, bufferScale(ctx), c[2], c[1], c[0], c[3])
EXPAND_TO(__glSpanZeroFillAlpha, 4, ones, c[0], c[1], c[2], 0)
SPAN(__glSpanPreReorderABGR, (reduce<false, 3, 2, 1, 0>(ctx, info, in, out)))
SPAN(__glSpanPreReorderBGRA, (reduce<false, 2, 1, 0, 3>(ctx, info, in, out)))
SPAN(__glSpanPreUnscaleRGBA, scaleChannels(info, in, out, inverseBufferScale(ctx)))
SPAN(__glSpanPostUnscaleRGBA, scaleChannels(info, in, out, inverseBufferScale(ctx)))

REDUCE(__glSpanReduceRed, 0)
REDUCE(__glSpanReduceGreen, 1)
REDUCE(__glSpanReduceBlue, 2)
REDUCE(__glSpanReduceAlpha, 3)
REDUCE(__glSpanReduceRGB, 0, 1, 2)
REDUCE(__glSpanReduceBGR, 2, 1, 0)
REDUCE(__glSpanReduceRedAlpha, 0, 3)
REDUCE(__glSpanReduceRedGreen, 0, 1)
REDUCE(__glSpanReorderABGR, 3, 2, 1, 0)
REDUCE(__glSpanReorderBGRA, 2, 1, 0, 3)

SPAN(__glSpanReduceLuminance, reduceToLuminance<false>(ctx, info, in, out))
SPAN(__glSpanReduceLuminanceAlpha, reduceToLuminance<true>(ctx, info, in, out))
}
