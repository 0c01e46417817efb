// Smooth lines: rows of pixels along the major axis, weighted by how much of each pixel the line's rectangle covers.
#include <algorithm>
#include <cmath>

#include "client/context/swrast/outputs.h"
#include "client/context/swrast/raster_procs.h"
#include "client/state/coverage.h"
#include "client/swrast/fragment_stages.h"
#include "client/swrast/line_setup.h"
#include "client/swrast/triangle_setup.h"

namespace {

constexpr float minReach = 1.0f / 512;  // pixels covered by less are not touched, not even their depth

// Coverage of a pixel by the area behind a straight edge, with the pixel's centre `inside` pixels behind it: its share
// of the area, or with GL_NICEST that of a filter twice as wide.
float edgeCoverage(float inside, bool nicest) {
  const float reach = nicest ? 1 : 0.5f;
  if (inside + reach <= minReach) return 0;
  if (inside >= reach) return 1;
  if (!nicest) return inside + reach;
  const float outer = 1 - std::fabs(inside), less = outer * outer / 2;
  return inside < 0 ? less : 1 - less;
}

bool nicestLines(const ContextRecord* ctx) {
  return ctx->attribs.hints.lineSmooth == GL_NICEST && !ctx->soft.line.sharp;
}

// The stipple pattern at a position along the line, interpolated between two bits.
float stippleAt(const ContextRecord* ctx, float place) {
  const LineRecord& line = ctx->soft.line;
  const float whole = std::floor(place), part = place - whole;
  const auto bit = [&](float n) {
    const int index = static_cast<int>(n * line.stippleScale) & 15;
    return static_cast<float>(ctx->attribs.line.stipplePattern >> index & 1);
  };
  return (1 - part) * bit(whole) + part * bit(whole + 1);
}

float coverAt(const ContextRecord* ctx, float along, float across) {
  const LineRecord& line = ctx->soft.line;
  const float half = line.width / 2, end = line.lineLength - 0.5f;
  if (line.sharp) {
    const auto bit = static_cast<int>((along + line.stippleOffset + 0.5f) * line.stippleScale) & 15;
    return along >= 0 && along < line.lineLength && across >= -half && across < half &&
           (!ctx->procs.raster[RASTER_LINE_STIPPLE] || ctx->attribs.line.stipplePattern >> bit & 1);
  }
  const bool nicest = nicestLines(ctx);
  float cover = std::max(edgeCoverage(half + across, nicest) + edgeCoverage(half - across, nicest) - 1, 0.0f);
  // At a joint each pixel belongs to one of the two lines: with two soft ends the background would show through.
  if ((line.joinedBefore && along < -minReach) || (line.joinedAfter && along >= line.lineLength - minReach)) return 0;
  if (along < 0.5f)
    cover *= line.joinedBefore ? 1 : edgeCoverage(along, false);
  else if (along > end)
    cover *= line.joinedAfter ? 1 : edgeCoverage(line.lineLength - along, false);
  if (ctx->procs.raster[RASTER_LINE_STIPPLE])
    cover *= stippleAt(ctx, along + line.stippleOffset + (along < 0.5f ? 0.5f - along : along > end ? -0.5f : 0));
  return cover;
}

// Position on the pixel walk, and its distances along the line and across it.
struct Place {
  int x, y;
  std::uint32_t fraction;
  float along, across;

  void step(const LineRecord& line, bool back) {
    const auto change = static_cast<std::uint32_t>(line.fractionStep);
    fraction = back ? fraction - change : fraction + change;
    const bool carry = fraction >> 31;
    fraction &= 0x7FFFFFFF;
    const int sign = back ? -1 : 1;
    x += sign * (carry ? line.xCarryStep : line.xBaseStep);
    y += sign * (carry ? line.yCarryStep : line.yBaseStep);
    along += static_cast<float>(sign) * (carry ? line.alongCarryStep : line.alongBaseStep);
    across += static_cast<float>(sign) * (carry ? line.acrossCarryStep : line.acrossBaseStep);
  }
};

template <bool stippled>
std::uint8_t coverStage(ContextRecord* ctx) {
  const SpanRecord& span = ctx->soft.span;
  const LineRecord& line = ctx->soft.line;
  const bool index = ctx->misc.visual.colorIndexMode > 0;
  // Discarded fragments are steps of the walk too.
  Place place = {0, 0, static_cast<std::uint32_t>(line.fraction), line.rowAlong, line.rowAcross};
  int at = 0;
  return testFragments<SpanWalk, stippled>(ctx, [&](int i, int, int) {
    for (; at < i; ++at) place.step(line, false);
    const float cover = coverAt(ctx, place.along, place.across);
    for (int b = 0; b < 4; ++b) {
      if (!hasOutput(ctx, b)) continue;
      float* const color = span.drawColorArrays[b][i];
      if (index)
        color[0] = __glBuildAntiAliasIndex(color[0], cover);
      else
        color[3] *= cover;
    }
    return cover > 0;
  });
}

}  // namespace

extern "C" {

// The low four bits of a colour index are the coverage.
float __glBuildAntiAliasIndex(float index, float cover) {
  return static_cast<float>((__glFloatToInt(index) & ~15) | static_cast<int>(cover * 15 + 0.5f));
}

std::uint8_t __glAntiAliasLine(ContextRecord* ctx) { return coverStage<false>(ctx); }
std::uint8_t __glAntiAliasStippledLine(ContextRecord* ctx) { return coverStage<true>(ctx); }

void __glInitAntiAliasLineData(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b) {
  LineRecord& line = ctx->soft.line;
  line.vertex0 = a;
  line.vertex1 = b;
  const float dx = b->window[0] - a->window[0], dy = b->window[1] - a->window[1];
  line.yMajor = std::fabs(dy) > std::fabs(dx);
  const float du = line.yMajor ? dy : dx, dv = line.yMajor ? dx : dy;
  const float u0 = a->window[line.yMajor ? 1 : 0], v0 = a->window[line.yMajor ? 0 : 1];
  line.majorDelta = std::fabs(du);
  if (du == 0) return;
  line.lineLength = std::sqrt(dx * dx + dy * dy);
  line.dirX = dx / line.lineLength;
  line.dirY = dy / line.lineLength;
  line.normalX = -line.dirY;
  line.normalY = line.dirX;

  const int along = du > 0 ? 1 : -1, aside = dv > 0 ? 1 : -1, start = static_cast<int>(std::floor(u0));
  const float toCentre = static_cast<float>(start) + 0.5f - u0;
  line.pixelCount = static_cast<int>(std::ceil(line.majorDelta)) + 1;
  line.firstOffset = du > 0 ? toCentre : -toCentre;
  const double slope = double{dv} / line.majorDelta;
  line.sharp = lineShape(ctx) == LineShape::sampled;
  line.width = line.sharp ? sampledLineWidth(ctx) : ctx->attribs.line.smoothWidth;
  const float touched = line.width + (nicestLines(ctx) ? 2 : 1);  // across the line
  const float reach = std::ceil(line.lineLength * touched / line.majorDelta - 1);
  line.rowCount = static_cast<int>(reach) + 1;
  const double minor = v0 + line.firstOffset * slope - reach / 2;
  startWalk(line, start, minor, slope, along, aside);
  const auto dot = [](int x, int y, float u, float v) { return static_cast<float>(x) * u + static_cast<float>(y) * v; };
  line.alongBaseStep = dot(line.xBaseStep, line.yBaseStep, line.dirX, line.dirY);
  line.alongCarryStep = dot(line.xCarryStep, line.yCarryStep, line.dirX, line.dirY);
  line.acrossBaseStep = dot(line.xBaseStep, line.yBaseStep, line.normalX, line.normalY);
  line.acrossCarryStep = dot(line.xCarryStep, line.yCarryStep, line.normalX, line.normalY);
}

void __glRenderAntiAliasLine(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b) {
  if (!isNearWindow(a) || !isNearWindow(b)) return;
  LineRecord& line = ctx->soft.line;
  __glInitAntiAliasLineData(ctx, a, b);
  if (line.majorDelta == 0) return;
  const LineAttribs& state = ctx->attribs.line;
  const bool stippled = ctx->procs.raster[RASTER_LINE_STIPPLE];
  const float pattern = 16 * static_cast<float>(state.stippleRepeat);  // in pixels
  if (stippled) {
    startPattern(line);
    line.stippleOffset = line.patternStart * pattern - 0.5f;
    line.stippleScale = 1 / static_cast<float>(state.stippleRepeat);
  }

  const float ex = static_cast<float>(line.startX) + 0.5f - a->window[0],
              ey = static_cast<float>(line.startY) + 0.5f - a->window[1];
  Place row = {line.startX, line.startY, static_cast<std::uint32_t>(line.fraction), ex * line.dirX + ey * line.dirY,
               ex * line.normalX + ey * line.normalY};
  for (int i = 0; i < line.rowCount; ++i) {
    // A row begins at the first pixel whose centre is less than half a pixel before the line.
    while (row.along > -0.5f) row.step(line, true);
    while (row.along <= -0.5f) row.step(line, false);
    line.startX = row.x;
    line.startY = row.y;
    line.fraction = static_cast<std::int32_t>(row.fraction);
    line.rowAlong = row.along;
    line.rowAcross = row.across;
    // Values are constant across the line, wherever its rows begin.
    setUpLineValues(ctx, a, b, line.majorDelta, row.along * line.majorDelta / line.lineLength);
    ctx->soft.span.length = std::min(line.pixelCount, ctx->soft.span.arrayLength);
    ctx->procs.line.run(ctx);
    ++(line.yMajor ? row.x : row.y);
    row.along += line.yMajor ? line.dirX : line.dirY;
    row.across += line.yMajor ? line.normalX : line.normalY;
  }

  if (!stippled) return;
  // Kept as a fraction: curves consist of lines shorter than a pixel.
  line.patternStart += line.lineLength / pattern;
  line.patternStart -= std::floor(line.patternStart);
}

}  // extern "C"
