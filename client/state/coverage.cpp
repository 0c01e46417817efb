#include "client/state/coverage.h"

#include <algorithm>

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/state/stages.h"

static bool drawsSamples(const ContextRecord* ctx) { return ctx->entry.draw && ctx->entry.draw->multisampled(); }

LineShape lineShape(const ContextRecord* ctx) {
  if (drawsSamples(ctx)) return LineShape::sampled;
  return ctx->attribs.enables.flags[ENABLE_LINE_SMOOTH] ? LineShape::smooth : LineShape::aliased;
}

float sampledLineWidth(const ContextRecord* ctx) {
  const Limits& limits = ctx->limits;
  return std::clamp(ctx->attribs.line.width, float(limits.aliasedLineWidthMin), float(limits.aliasedLineWidthMax));
}

Coverage coverageOf(const ContextRecord* ctx) {
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  const PolygonAttribs& polygon = ctx->attribs.polygon;
  const bool fills = polygon.drawsAs(GL_FILL);
  return {.points = enabled[ENABLE_POINT_SMOOTH] && !enabled[ENABLE_POINT_SPRITE],  // sprites are squares
          .smoothLines = lineShape(ctx) == LineShape::smooth && ctx->options.smoothLineEmulation,
          .stippledLines = enabled[ENABLE_LINE_STIPPLE] && ctx->attribs.line.stipplePattern != 0xFFFF,
          .polygons = enabled[ENABLE_POLYGON_STIPPLE] && fills && ctx->misc.raster.stippleHasHoles};
}

bool pointsHaveAllSizes(const ContextRecord* ctx) {
  return coverageOf(ctx).points && pointSizesVary(ctx) && !drawsSamples(ctx);
}
