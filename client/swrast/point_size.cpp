// The size at which a point is drawn.
#include <algorithm>
#include <cmath>

#include "client/context/context.h"
#include "client/vertex/vertex_pipeline.h"

extern "C" {

int __glCalcAliasedPointSize(ContextRecord* ctx, float size) {
  const PointAttribs& point = ctx->attribs.point;
  const float clamped = std::min(std::max(size, point.sizeMin), point.sizeMax);
  return std::clamp(__glFloatToInt(clamped + 0.5f), ctx->limits.aliasedPointSizeMin, ctx->limits.aliasedPointSizeMax);
}

float __glCalcSmoothPointSize(ContextRecord* ctx, float size) {
  const PointAttribs& point = ctx->attribs.point;
  const Limits& limits = ctx->limits;
  const float clamped = std::min(std::max(size, point.sizeMin), point.sizeMax);
  // Sizes beyond the maximum need no rounding, and their number of steps could overflow an int.
  if (!(clamped < limits.pointSizeMax)) return limits.pointSizeMax;
  const float step = limits.pointSizeGranularity;
  return std::max(step * float(int(clamped / step + 0.5f)), limits.pointSizeMin);
}

float __glCalcAttenuatedPointSize(ContextRecord* ctx, SoftwareVertex* vertex) {
  const PointAttribs& point = ctx->attribs.point;
  if (vertex->flags & VERTEX_POINT_SIZE) return vertex->pointSize;
  completeVertex(ctx, vertex, VERTEX_EYE);
  const float* eye = vertex->eye;
  const float squared = eye[0] * eye[0] + eye[1] * eye[1] + eye[2] * eye[2];
  const float* factors = point.attenuation;
  float divisor = factors[0] + factors[2] * squared;
  if (factors[1] != 0) divisor += factors[1] * std::sqrt(squared);
  return divisor > 0 ? point.size * std::sqrt(1 / divisor) : ctx->limits.pointSizeMax;
}

}  // extern "C"
