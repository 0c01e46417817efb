// Aliased lines: the diamond-exit rule, and the values that are interpolated along a line.
#include <algorithm>
#include <cmath>
#include <utility>

#include "client/context/swrast/raster_procs.h"
#include "client/swrast/line_setup.h"
#include "client/swrast/triangle_setup.h"

namespace {

// The two ends of a line. u is the major axis, v the minor one, both biased by half a pixel.
struct Ends {
  float u0, v0, u1, v1;
};

// First pixel of a line that starts at (u, v), or the pixel after the last one of a line that ends there: the pixel
// around that point, or the next one if the point has already left the pixel's diamond.
int pixelAt(float u, float v, bool forward) {
  const float pixel = std::floor(u - 0.5f), along = u - 1 - pixel, aside = std::fabs(v - 1 - std::floor(v - 0.5f));
  const bool beyond = std::fabs(along) + aside > 0.5f && (along > 0) == forward;
  return static_cast<int>(pixel) + (beyond ? forward ? 1 : -1 : 0);
}

}  // namespace

void startWalk(LineRecord& line, int start, double minor, double slope, int along, int aside) {
  constexpr double oneStep = 2147483648.0;
  const int startMinor = static_cast<int>(std::floor(minor));
  line.fraction = static_cast<std::int32_t>(std::min((minor - startMinor) * oneStep, oneStep - 1));
  line.fractionStep = static_cast<std::int32_t>(static_cast<std::int64_t>(slope * oneStep));
  (line.yMajor ? line.startY : line.startX) = start;
  (line.yMajor ? line.startX : line.startY) = startMinor;
  line.xBaseStep = line.yMajor ? 0 : along;
  line.xCarryStep = line.yMajor ? aside : along;
  line.yBaseStep = line.yMajor ? along : 0;
  line.yCarryStep = line.yMajor ? along : aside;
}

void setUpLineValues(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b, float length, float offset) {
  SpanRecord& span = ctx->soft.span;
  const RasterFlags& raster = ctx->procs.raster;
  const float w0 = a->window[3], w1 = b->window[3], per = 1 / length;
  const auto set = [=](float& start, float& step, float first, float last) {
    step = per * (last - first);
    start = first + offset * step;
  };
  const bool program = ctx->fragmentPrograms.softwareShader;
  set(span.start.w, span.xStep.w, w0, w1);
  if (raster[RASTER_FOG])
    set(span.start.fog, span.xStep.fog, __glGetFogValue(ctx, a, 0) * w0, __glGetFogValue(ctx, b, 0) * w1);

  const int sets = std::min<int>(std::max(ctx->limits.textureCoords, ctx->limits.textureImageUnits), fragmentSets);
  for (int unit = 0; unit < sets; ++unit)
    for (int c = 0; c < 4 && (program || raster.unit[unit] & RASTER_TEXTURED); ++c) {
      set(span.start.texture[unit][c], span.xStep.texture[unit][c], a->texture[unit][c] * w0, b->texture[unit][c] * w1);
      span.yStep.texture[unit][c] = 0;
    }
  for (unsigned i = 0; program && i < softwareVertexGenerics; ++i)
    for (int c = 0; c < 4; ++c)
      set(span.start.generic[i][c], span.xStep.generic[i][c], a->texture[softwareVertexSets + i][c] * w0,
          b->texture[softwareVertexSets + i][c] * w1);

  const ColorBufferRecord* const buffer = ctx->procs.drawBufferRecord[0];
  constexpr int secondary = 8;  // offset in floats from the primary colour of the same face
  for (int c = 0; c < 4; ++c) {
    const float scale = buffer ? buffer->scale[c] : 1;
    if (raster[RASTER_SMOOTH]) {
      set(span.start.colour[c], span.xStep.colour[c], a->color[c] * scale * w0, b->color[c] * scale * w1);
      set(span.start.secondaryColour[c], span.xStep.secondaryColour[c], a->color[c + secondary] * scale * w0,
          b->color[c + secondary] * scale * w1);
    } else {
      span.start.colour[c] = b->color[c] * scale;
      span.start.secondaryColour[c] = b->color[c + secondary] * scale;
      span.xStep.colour[c] = span.xStep.secondaryColour[c] = 0;
    }
  }

  const double depth = ctx->entry.buffers.depth.scale;
  const double zStep = (double{b->window[2]} - a->window[2]) * depth / length;
  span.zStart = wideDepth(a->window[2] * depth + offset * zStep);
  span.zXStep = depthStep(zStep);
}

void startPattern(LineRecord& line) {
  if (std::exchange(line.stippleStarted, std::uint8_t{1})) return;
  line.stippleCounter = line.stippleRepeat = 0;
  line.patternStart = 0;
}

extern "C" {

void __glInitLineData(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b) {
  LineRecord& line = ctx->soft.line;
  line.vertex0 = a;
  line.vertex1 = b;
  line.rowCount = ctx->attribs.line.aliasedWidth;
  const float x0 = a->window[0] + 0.5f, y0 = a->window[1] + 0.5f, x1 = b->window[0] + 0.5f, y1 = b->window[1] + 0.5f;
  line.yMajor = std::fabs(y1 - y0) > std::fabs(x1 - x0);
  const Ends ends = line.yMajor ? Ends{y0, x0, y1, x1} : Ends{x0, y0, x1, y1};
  const float du = ends.u1 - ends.u0, dv = ends.v1 - ends.v0;
  line.pixelCount = 0;
  line.majorDelta = std::fabs(du);
  if (du == 0) return;

  const bool forward = du > 0;
  const int start = pixelAt(ends.u0, ends.v0, forward), end = pixelAt(ends.u1, ends.v1, forward);
  line.pixelCount = forward ? end - start : start - end;
  const float toCentre = static_cast<float>(start) + 1 - ends.u0;
  line.firstOffset = forward ? toCentre : -toCentre;
  const double slope = double{dv} / line.majorDelta;
  const double minor = ends.v0 + line.firstOffset * slope - line.rowCount * 0.5;
  startWalk(line, start, minor, slope, forward ? 1 : -1, dv > 0 ? 1 : -1);
}

void __glRenderAliasLine(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b) {
  if (!isNearWindow(a) || !isNearWindow(b)) return;
  LineRecord& line = ctx->soft.line;
  __glInitLineData(ctx, a, b);
  if (line.pixelCount <= 0) return;
  line.pixelCount = std::min(line.pixelCount, ctx->soft.span.arrayLength);
  setUpLineValues(ctx, a, b, line.majorDelta, line.firstOffset);
  if (ctx->procs.raster[RASTER_LINE_STIPPLE]) startPattern(line);
  ctx->soft.span.length = line.pixelCount;
  ctx->procs.line.run(ctx);
}

}  // extern "C"
