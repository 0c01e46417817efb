#include "client/state/coverage.h"

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/state/stages.h"

Coverage coverageOf(const ContextRecord* ctx) {
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  const PolygonAttribs& polygon = ctx->attribs.polygon;
  const bool fills = polygon.drawsAs(GL_FILL);
  // Several samples smooth lines by themselves.
  const bool multisampled = ctx->entry.draw && ctx->entry.draw->multisampled();
  return {.points = enabled[ENABLE_POINT_SMOOTH] && !enabled[ENABLE_POINT_SPRITE],  // sprites are squares
          .smoothLines = enabled[ENABLE_LINE_SMOOTH] && ctx->options.smoothLineEmulation && !multisampled,
          .stippledLines = enabled[ENABLE_LINE_STIPPLE] && ctx->attribs.line.stipplePattern != 0xFFFF,
          .polygons = enabled[ENABLE_POLYGON_STIPPLE] && fills && ctx->misc.raster.stippleHasHoles};
}

bool pointsHaveAllSizes(const ContextRecord* ctx) {
  return coverageOf(ctx).points && pointSizesVary(ctx) && !(ctx->entry.draw && ctx->entry.draw->multisampled());
}
