// Vertex blending: the weights of a vertex, and the names of its further streams.
#pragma once

#include <algorithm>

#include "client/context/context.h"

// An array may have a weight more than glWeight takes while their sum is fixed. That one is not read.
inline int weightsRead(int size, int units, bool sumUnity) { return sumUnity && size >= units ? units - 1 : size; }

// A call or an array may give fewer weights than there are units: the others are 0. While GL_WEIGHT_SUM_UNITY is on,
// the first of those is what the given ones leave of 1.
inline void completeWeights(float (&weights)[4], int given, bool sumUnity) {
  float rest = 1;
  for (int i = 0; i < given; ++i) rest -= weights[i];
  for (int i = given; i < 4; ++i) weights[i] = sumUnity && i == given ? rest : 0;
}

// Calls visit(unit, weight) for the units of glVertexBlendARB that count. While GL_WEIGHT_SUM_UNITY is on, the last unit
// has what the others leave of 1, whatever was given for it: the sum may have been fixed after the weights were given.
void eachWeight(const ContextRecord* ctx, const float* weights, auto visit) {
  const int units = ctx->vertex.transform.activeVertexUnits;
  const bool unity = ctx->attribs.enables.flags[ENABLE_WEIGHT_SUM_UNITY];
  float rest = 1;
  for (int unit = 0; unit < units; ++unit) {
    const float weight = unity && unit == units - 1 ? rest : weights[unit];
    rest -= weight;
    if (weight != 0) visit(unit, weight);
  }
}

// The units' points, each as pointOf(unit, point) has it, added up by their weights.
void blend(const ContextRecord* ctx, const float* weights, float out[4], auto pointOf) {
  float sum[4] = {};
  eachWeight(ctx, weights, [&](int unit, float weight) {
    float point[4];
    pointOf(unit, point);
    for (int i = 0; i < 4; ++i) sum[i] += weight * point[i];
  });
  std::copy_n(sum, 4, out);
}

// glWeight. False, with GL's error: more than there are units, or than are free while their sum is fixed.
template <class T>
bool storeWeights(ContextRecord* ctx, int count, const T* values, float (*toFloat)(T value)) {
  const int units = ctx->limits.vertexUnits;
  const bool unity = ctx->attribs.enables.flags[ENABLE_WEIGHT_SUM_UNITY];
  if (count < 0 || count > units || (unity && count == units)) {
    __glSetError(GL_INVALID_VALUE);
    return false;
  }
  float(&weights)[4] = ctx->attribs.current.weight;
  for (int i = 0; i < count; ++i) weights[i] = toFloat(values[i]);
  completeWeights(weights, count, unity);
  return true;
}

// Below 0, with GL's error, for a name that is none.
inline int streamOf(const ContextRecord* ctx, GLenum stream) {
  const GLenum number = stream - GL_VERTEX_STREAM0_ZOX;
  if (number < static_cast<GLenum>(std::min(ctx->limits.vertexStreams, maxVertexStreams)))
    return static_cast<int>(number);
  __glSetError(GL_INVALID_ENUM);
  return -1;
}
