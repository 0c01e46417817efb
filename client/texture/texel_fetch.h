// Which texel a coordinate means, and what it is worth.
#pragma once

#include "client/texture/texel_format.h"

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
