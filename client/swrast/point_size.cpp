// The size at which a point is drawn.
#include <algorithm>

#include "client/core/context.h"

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
  // Beyond the largest size only the limit counts, and the count of steps would not fit an int.
  if (!(clamped < limits.pointSizeMax)) return limits.pointSizeMax;
  const float step = limits.pointSizeGranularity;
  return std::max(step * float(int(clamped / step + 0.5f)), limits.pointSizeMin);
}

}  // extern "C"
