#include "client/swrast/triangle_setup.h"

#include <bit>

namespace {

// Gradients of a value over the triangle, from its differences to the bottom corner.
struct Plane {
  double x, y;
};

Plane gradient(const float (&x)[3], const float (&y)[3], double inverse, double v0, double v1, double v2) {
  const double top = v0 - v2, middle = v1 - v2;
  return {inverse * ((y[1] - y[2]) * top - (y[0] - y[2]) * middle),
          inverse * ((x[0] - x[2]) * middle - (x[1] - x[2]) * top)};
}

constexpr float oneStep = 2147483648.0f;  // of the 31-bit fractions

}  // namespace

void __glSnapXEdge(SpanEdge& edge, float x, float slope) {
  constexpr float limit = 3e7f;
  x = x > -limit ? std::min(x, limit) : -limit;
  const float whole = std::floor(x);
  edge.x = static_cast<std::int32_t>(whole);
  edge.fraction = static_cast<std::int32_t>(std::min((x - whole) * oneStep, 2147483520.0f));
  // A nearly level edge crosses all of the window in one row.
  slope = std::clamp(slope, -2 * farOutside, 2 * farOutside);
  const float base = std::trunc(slope);
  edge.baseStep = static_cast<std::int32_t>(base);
  edge.carryStep = edge.baseStep + (slope < 0 ? -1 : 1);
  edge.fractionStep = static_cast<std::int32_t>((slope - base) * oneStep);
}

bool stepEdge(SpanEdge& edge) {
  const std::uint32_t sum = static_cast<std::uint32_t>(edge.fraction) + static_cast<std::uint32_t>(edge.fractionStep);
  const bool carry = sum >> 31;
  edge.fraction = static_cast<std::int32_t>(sum & 0x7FFFFFFF);
  edge.x += carry ? edge.carryStep : edge.baseStep;
  return carry;
}

Interpolants::Interpolants(ContextRecord* ctx, SoftwareVertex* const (&corners)[3]) {
  SpanRecord& span = ctx->soft.span;
  const RasterFlags& raster = ctx->procs.raster;
  const bool program = ctx->fragmentPrograms.softwareShader;
  for (int i = 0; i < 3; ++i) {
    x_[i] = corners[i]->window[0] + 0.5f;
    y_[i] = corners[i]->window[1] + 0.5f;
    w_[i] = corners[i]->window[3];
  }
  area_ = (x_[0] - x_[2]) * (y_[1] - y_[2]) - (y_[0] - y_[2]) * (x_[1] - x_[2]);
  inverse_ = area_ != 0 ? 1 / area_ : 0;

  add(span.wStart, span.wBaseStep, span.wCarryStep, span.wXStep, span.wYStep, w_);
  addColors(ctx, corners);
  // Everything but depth is interpolated as a product with 1/w.
  const auto addAll = [&](int slot, auto field, float(&start)[4][fragmentSets], float(&base)[4][fragmentSets],
                          float(&carry)[4][fragmentSets], float(&xStep)[4][fragmentSets],
                          float(&yStep)[4][fragmentSets]) {
    for (int c = 0; c < 4; ++c)
      add(start[c][slot], base[c][slot], carry[c][slot], xStep[c][slot], yStep[c][slot],
          {field(0)[c] * w_[0], field(1)[c] * w_[1], field(2)[c] * w_[2]});
  };
  const int sets = std::min<int>(std::max(ctx->limits.textureCoords, ctx->limits.textureImageUnits), fragmentSets);
  for (int set = 0; set < sets; ++set)
    if (program || raster.unit[set] & RASTER_TEXTURED)
      addAll(
          set, [&](int i) { return corners[i]->texture[set]; }, span.texStart, span.texBaseStep, span.texCarryStep,
          span.texXStep, span.texYStep);
  for (unsigned i = 0; program && i < softwareVertexGenerics; ++i)
    addAll(
        static_cast<int>(i), [&](int corner) { return corners[corner]->texture[softwareVertexSets + i]; },
        span.genericStart, span.genericBaseStep, span.genericCarryStep, span.genericXStep, span.genericYStep);
  if (raster[RASTER_FOG]) {
    float fog[3];
    for (int i = 0; i < 3; ++i) fog[i] = __glGetFogValue(ctx, corners[i], 0) * w_[i];
    add(span.fogStart, span.fogBaseStep, span.fogCarryStep, span.fogXStep, span.fogYStep, fog);
  }
  const double scale = ctx->entry.buffers.depth.scale;
  for (int i = 0; i < 3; ++i) z_[i] = corners[i]->window[2] * scale;
  if (!raster[RASTER_DEPTH]) return;
  const Plane plane = gradient(x_, y_, inverse_, z_[0], z_[1], z_[2]);
  zXStep_ = plane.x;
  zYStep_ = plane.y;
}

void Interpolants::add(float& start, float& base, float& carry, float& xStep, float& yStep, const float (&value)[3]) {
  const Plane plane = gradient(x_, y_, inverse_, value[0], value[1], value[2]);
  xStep = static_cast<float>(plane.x);
  yStep = static_cast<float>(plane.y);
  values_[count_++] = {&start, &base, &carry, &xStep, &yStep, {value[0], value[1], value[2]}};
}

void Interpolants::addColors(ContextRecord* ctx, SoftwareVertex* const (&corners)[3]) {
  SpanRecord& span = ctx->soft.span;
  const ColorBufferRecord* const buffer = ctx->procs.drawBufferRecord[0];
  constexpr int secondary = 8;  // floats behind the primary colour of the same face
  const auto color = [&](const SoftwareVertex* vertex, int channel) {
    return vertex->color[channel] * (buffer ? buffer->scale[channel & 3] : 1);
  };
  const bool sum = ctx->procs.raster[RASTER_COLOR_SUM];
  for (int c = 0; c < 4; ++c) {
    if (ctx->procs.raster[RASTER_SMOOTH]) {
      const auto corner = [&](int i, int channel) { return color(corners[i], channel) * w_[i]; };
      add(span.colorStart[c], span.colorBaseStep[c], span.colorCarryStep[c], span.colorXStep[c], span.colorYStep[c],
          {corner(0, c), corner(1, c), corner(2, c)});
      if (sum)
        add(span.secondaryStart[c], span.secondaryBaseStep[c], span.secondaryCarryStep[c], span.secondaryXStep[c],
            span.secondaryYStep[c], {corner(0, c + secondary), corner(1, c + secondary), corner(2, c + secondary)});
    } else {
      span.colorStart[c] = color(ctx->vertex.provoking, c);
      span.secondaryStart[c] = sum ? color(ctx->vertex.provoking, c + secondary) : 0;
      span.colorXStep[c] = span.secondaryXStep[c] = 0;
    }
  }
}

void Interpolants::__glSetupSpanStart(SpanRecord& span, int corner, float dx, float dy) {
  const auto base = static_cast<float>(span.left.baseStep);
  const float aside = span.left.carryStep > span.left.baseStep ? 1 : -1;
  for (int i = 0; i < count_; ++i) {
    const Interpolant& value = values_[i];
    *value.start = value.value[corner] + dx * *value.xStep + dy * *value.yStep;
    *value.baseStep = *value.yStep + base * *value.xStep;
    *value.carryStep = *value.baseStep + aside * *value.xStep;
    starts_[i] = value.start;
    rowSteps_[0][i] = *value.baseStep;
    rowSteps_[1][i] = *value.carryStep;
  }
  span.zStart = wideDepth(z_[corner] + dx * zXStep_ + dy * zYStep_);
  span.zXStepF = static_cast<float>(zXStep_);
  span.zYStepF = static_cast<float>(zYStep_);
  span.zXStep = wideDepth(zXStep_);
  span.zBaseStep = wideDepth(zYStep_ + base * zXStep_);
  span.zCarryStep = wideDepth(zYStep_ + (base + aside) * zXStep_);
}

void Interpolants::step(SpanRecord& span, bool carry) const {
  const auto& steps = rowSteps_[carry];
  for (int i = 0; i < count_; ++i) *starts_[i] += steps[i];
  span.zStart += carry ? span.zCarryStep : span.zBaseStep;
}

void Interpolants::advance(SpanRecord& span, int pixels) const {
  for (const Interpolant& value : *this) *value.start += static_cast<float>(pixels) * *value.xStep;
  span.zStart += pixels * span.zXStep;
}

void sortByRow(SoftwareVertex* (&corners)[3]) {
  const auto lower = [](const SoftwareVertex* a, const SoftwareVertex* b) { return b->window[1] < a->window[1]; };
  if (lower(corners[0], corners[1])) std::swap(corners[0], corners[1]);
  if (lower(corners[1], corners[2])) std::swap(corners[1], corners[2]);
  if (lower(corners[0], corners[1])) std::swap(corners[0], corners[1]);
}

void startTriangle(ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b, const SoftwareVertex* c) {
  ctx->soft.span.facing = TriangleFace(ctx, a, b, c).front();
  if (ctx->fragmentPrograms.softwareShader && ctx->soft.il.fragment)
    ctx->soft.il.fragment->cachedX = ctx->soft.il.fragment->cachedY = -1;
}

float polygonOffset(const ContextRecord* ctx, const SoftwareVertex* a, const SoftwareVertex* b,
                    const SoftwareVertex* c) {
  const float dxa = a->window[0] - c->window[0], dya = a->window[1] - c->window[1], dza = a->window[2] - c->window[2];
  const float dxb = b->window[0] - c->window[0], dyb = b->window[1] - c->window[1], dzb = b->window[2] - c->window[2];
  const float area = dxa * dyb - dxb * dya;
  const float slope =
      area != 0 ? std::max(std::fabs((dyb * dza - dya * dzb) / area), std::fabs((dxa * dzb - dxb * dza) / area)) : 0;
  // The smallest depth difference that a buffer of this size can tell for sure.
  const int bits = ctx->entry.buffers.depth.bits;
  const float unit = bits == 16   ? std::bit_cast<float>(0x37800080u)
                     : bits == 24 ? std::bit_cast<float>(0x33800001u)
                     : bits == 32 ? 0x1p-27f
                                  : 0;
  return unit * ctx->attribs.polygon.offsetUnits + slope * ctx->attribs.polygon.offsetFactor;
}

extern "C" void __glCalcPolygonOffset(ContextRecord* ctx, SoftwareVertex* a, SoftwareVertex* b, SoftwareVertex* c) {
  const float offset = polygonOffset(ctx, a, b, c);
  for (SoftwareVertex* vertex : {a, b, c}) vertex->window[2] += offset;
}
