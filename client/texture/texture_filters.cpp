// Software texture filters: nearest and linear, from one or two mipmap levels.
#include <algorithm>
#include <cmath>

#include "client/context/context.h"
#include "client/context/texture/texture_procs.h"
#include "client/texture/level_choice.h"
#include "client/texture/texel_fetch.h"

namespace {

struct Axis {
  int index[2];
  float weight;  // of the second
};

Axis linearAxis(ContextRecord* ctx, float u, float size, int count, GLenum mode) {
  Axis axis;
  __glResolveLinearWrap(ctx, &u, &axis.index[0], &axis.index[1], size, count, mode);
  axis.weight = u - floorOf(u);
  return axis;
}

int nearestIndex(ContextRecord* ctx, float u, int size, GLenum mode) {
  int index = static_cast<int>(std::floor(u));
  __glResolveNearestWrap(ctx, u, &index, size, mode);
  return index;
}

// Writes only the channels that the texture has. The caller has initialised the others.
void write(const TextureObject* texture, const float color[4], float texel[4]) {
  switch (texture->samplingFormat) {
    case GL_RGB:
    case GL_LUMINANCE:
      std::copy_n(color, 3, texel);
      break;
    case GL_ALPHA:
      texel[3] = color[3];
      break;
    case GL_RED:
      texel[0] = color[0];
      break;
    case GL_DUDV_ZOX:
    case GL_RED_GREEN_ZOX:
      std::copy_n(color, 2, texel);
      break;
    default:
      std::copy_n(color, 4, texel);
  }
}

template <int dimension>
void nearest(ContextRecord* ctx, TextureObject* texture, const TextureLevel* level, float s, float t, float r,
             float texel[4]) {
  const TexParameters& p = texture->parameters;
  const int x = nearestIndex(ctx, s, level->innerWidth, p.wrapS);
  const int y = dimension > 1 ? nearestIndex(ctx, t, level->innerHeight, p.wrapT) : 0;
  const int z = dimension > 2 ? nearestIndex(ctx, r, level->innerDepth, p.wrapR) : 0;
  level->fetch(ctx, level, texture, z, y, x, r, texel);
}

template <int dimension>
void linear(ContextRecord* ctx, TextureObject* texture, const TextureLevel* level, float s, float t, float r,
            float texel[4]) {
  const TexParameters& p = texture->parameters;
  const Axis none{};
  const Axis x = linearAxis(ctx, s, level->innerWidthF, level->innerWidth, p.wrapS);
  const Axis y = dimension > 1 ? linearAxis(ctx, t, level->innerHeightF, level->innerHeight, p.wrapT) : none;
  const Axis z = dimension > 2 ? linearAxis(ctx, r, level->innerDepthF, level->innerDepth, p.wrapR) : none;
  float sum[4] = {};
  for (int corner = 0; corner < 1 << dimension; corner++) {
    const int i = corner & 1, j = corner >> 1 & 1, k = corner >> 2;
    const float weight = (i ? x.weight : 1 - x.weight) * (j ? y.weight : 1 - y.weight) * (k ? z.weight : 1 - z.weight);
    if (weight == 0) continue;
    float color[4] = {0, 0, 0, 1};
    level->fetch(ctx, level, texture, z.index[k], y.index[j], x.index[i], r, color);
    for (int c = 0; c < 4; c++) sum[c] += weight * color[c];
  }
  write(texture, sum, texel);
}

void sampleLevel(ContextRecord* ctx, TextureObject* texture, LevelFilterProc filter, int index, float s, float t,
                 float r, float texel[4]) {
  const TextureLevel* level = &texture->levels[index];
  filter(ctx, texture, level, s * level->innerWidthF, t * level->innerHeightF, r * level->innerDepthF, texel);
}

void sampleNearestLevel(ContextRecord* ctx, TextureObject* texture, LevelFilterProc filter, float lambda, float s,
                        float t, float r, float texel[4]) {
  sampleLevel(ctx, texture, filter, nearestLevel(texture, lambda).index, s, t, r, texel);
}

void blendLevels(ContextRecord* ctx, TextureObject* texture, LevelFilterProc filter, float lambda, float s, float t,
                 float r, float texel[4]) {
  const auto [index, weight] = levelsAround(texture, lambda);
  if (index == texture->highestLevel) return sampleLevel(ctx, texture, filter, index, s, t, r, texel);
  float larger[4] = {0, 0, 0, 1}, smaller[4] = {0, 0, 0, 1};
  sampleLevel(ctx, texture, filter, index + 1, s, t, r, smaller);
  sampleLevel(ctx, texture, filter, index, s, t, r, larger);
  for (int c = 0; c < 4; c++) larger[c] = (1 - weight) * larger[c] + weight * smaller[c];
  write(texture, larger, texel);
}

}  // namespace

extern "C" {

#define LEVEL_FILTER(name, body)                                                                              \
  void name(ContextRecord* ctx, TextureObject* texture, const TextureLevel* level, float s, float t, float r, \
            float texel[4]) {                                                                                 \
    body(ctx, texture, level, s, t, r, texel);                                                                \
  }
LEVEL_FILTER(__glNearestFilter1, nearest<1>)
LEVEL_FILTER(__glNearestFilter2, nearest<2>)
LEVEL_FILTER(__glNearestFilter3, nearest<3>)
LEVEL_FILTER(__glLinearFilter1, linear<1>)
LEVEL_FILTER(__glLinearFilter2, linear<2>)
LEVEL_FILTER(__glLinearFilter3, linear<3>)
#undef LEVEL_FILTER

void __glNearestFilter(ContextRecord* ctx, TextureObject* texture, float, float s, float t, float r, float texel[4]) {
  sampleLevel(ctx, texture, texture->nearest, texture->parameters.clampedBaseLevel, s, t, r, texel);
}
void __glLinearFilter(ContextRecord* ctx, TextureObject* texture, float, float s, float t, float r, float texel[4]) {
  sampleLevel(ctx, texture, texture->linear, texture->parameters.clampedBaseLevel, s, t, r, texel);
}
void __glNMNFilter(ContextRecord* ctx, TextureObject* texture, float lambda, float s, float t, float r,
                   float texel[4]) {
  sampleNearestLevel(ctx, texture, texture->nearest, lambda, s, t, r, texel);
}
void __glLMNFilter(ContextRecord* ctx, TextureObject* texture, float lambda, float s, float t, float r,
                   float texel[4]) {
  sampleNearestLevel(ctx, texture, texture->linear, lambda, s, t, r, texel);
}
void __glNMLFilter(ContextRecord* ctx, TextureObject* texture, float lambda, float s, float t, float r,
                   float texel[4]) {
  blendLevels(ctx, texture, texture->nearest, lambda, s, t, r, texel);
}
void __glLMLFilter(ContextRecord* ctx, TextureObject* texture, float lambda, float s, float t, float r,
                   float texel[4]) {
  blendLevels(ctx, texture, texture->linear, lambda, s, t, r, texel);
}

}  // extern "C"
