// Wrap modes, and access to single texels.
#pragma once

#include <cmath>

#include "client/context/texture/texel_format.h"

// std::floor, without a function call for numbers in the range of texel coordinates.
inline float floorOf(float u) {
  if (!(std::fabs(u) < 8388608.0f)) return std::floor(u);
  const float whole = static_cast<float>(static_cast<int>(u));
  return whole > u ? whole - 1 : whole;
}

extern "C" {
// Applies the wrap mode to *index, which is floor(u). `u` is in texels.
void __glResolveNearestWrap(ContextRecord* ctx, float u, int* index, int size, GLenum mode);
// Indices of the texels on both sides. Afterwards the second one's weight is *u - floor(*u).
void __glResolveLinearWrap(ContextRecord* ctx, float* u, int* index0, int* index1, float size, int count, GLenum mode);

float __glShadowCompare(GLenum function, float reference, float depth, float failValue);

// Reads a texel of a du/dv texture, whatever the unit's texture environment is.
void __glFetchDuDv2D(ContextRecord* ctx, const TextureLevel* level, const TextureObject* texture, int z, int y, int x,
                     float reference, float texel[4]);
void __glFetchDuDv2DBorder(ContextRecord* ctx, const TextureLevel* level, const TextureObject* texture, int z, int y,
                           int x, float reference, float texel[4]);
}

// Fetch procedures of a format, without and with border; `deep`: for three dimensions.
struct FetchProcs {
  TexelFetchProc flat, flatBorder, deep, deepBorder;
};
FetchProcs fetchProcsOf(TexelFormatId id);
