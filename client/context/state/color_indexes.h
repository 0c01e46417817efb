// Colour-index windows. An index travels as the red of a colour, where 1 is the largest one.
#pragma once

#include "client/context/context.h"

inline bool drawsIndexes(const ContextRecord* ctx) { return ctx->misc.visual.colorIndexMode > 0; }
inline float indexOf(const ContextRecord* ctx, const float* color) {
  return color[0] * static_cast<float>(ctx->limits.maxColorIndex);
}
// glIndexMask keeps some of their bits.
inline bool protectsIndexBits(const ContextRecord* ctx) {
  return drawsIndexes(ctx) &&
         ctx->attribs.colorBuffer.indexMask != static_cast<std::uint32_t>(ctx->limits.maxColorIndex);
}
