#include "client/state/coverage.h"

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/state/stages.h"

Coverage coverageOf(const ContextRecord* ctx) {
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  const PolygonAttribs& polygon = ctx->attribs.polygon;
  const bool fills = polygon.frontMode == GL_FILL || polygon.backMode == GL_FILL;
  // Several samples smooth lines by themselves.
  const bool multisampled = ctx->entry.draw && ctx->entry.draw->multisampled();
  return {.points = enabled[ENABLE_POINT_SMOOTH] && !enabled[ENABLE_POINT_SPRITE],  // sprites are squares
          .smoothLines = enabled[ENABLE_LINE_SMOOTH] && ctx->options.smoothLineEmulation && !multisampled,
          .stippledLines = enabled[ENABLE_LINE_STIPPLE] && ctx->attribs.line.stipplePattern != 0xFFFF,
          .polygons = enabled[ENABLE_POLYGON_STIPPLE] && fills && ctx->misc.raster.stippleHasHoles};
}

static bool softPointsVary(const ContextRecord* ctx) {
  return coverageOf(ctx).points && pointSizesVary(ctx) && !(ctx->entry.draw && ctx->entry.draw->multisampled());
}

bool pointsHaveAllSizes(const ContextRecord* ctx) {
  const Coverage coverage = coverageOf(ctx);
  const PolygonAttribs& polygon = ctx->attribs.polygon;
  const bool oneFaceOnly = (polygon.frontMode == GL_POINT) != (polygon.backMode == GL_POINT);
  return softPointsVary(ctx) && !coverage.lines() && !coverage.polygons && !oneFaceOnly;
}

bool pointsShareEdges(const ContextRecord* ctx) { return softPointsVary(ctx) && !pointsHaveAllSizes(ctx); }
