// Which texel a coordinate means, and what it is worth.
#pragma once

#include <cmath>

#include "client/context/texture/texel_format.h"

// std::floor, without a call for what every coordinate of a texel is.
inline float floorOf(float u) {
  if (!(std::fabs(u) < 8388608.0f)) return std::floor(u);
  const float whole = static_cast<float>(static_cast<int>(u));
  return whole > u ? whole - 1 : whole;
}

extern "C" {
// `u` counts texels. `index` is floor(u), moved to where the wrap mode puts it.
void __glResolveNearestWrap(ContextRecord* ctx, float u, int* index, int size, GLenum mode);
// The texels on both sides; the second one's weight is then *u - floor(*u).
void __glResolveLinearWrap(ContextRecord* ctx, float* u, int* index0, int* index1, float size, int count, GLenum mode);

float __glShadowCompare(GLenum function, float reference, float depth, float failValue);

// What a du/dv texture holds, whatever its unit does with it.
void __glFetchDuDv2D(ContextRecord* ctx, const TextureLevel* level, const TextureObject* texture, int z, int y, int x,
                     float reference, float texel[4]);
void __glFetchDuDv2DBorder(ContextRecord* ctx, const TextureLevel* level, const TextureObject* texture, int z, int y,
                           int x, float reference, float texel[4]);
}

// The four ways to fetch from a level of a format.
struct FetchProcs {
  TexelFetchProc flat, flatBorder, deep, deepBorder;
};
FetchProcs fetchProcsOf(TexelFormatId id);
