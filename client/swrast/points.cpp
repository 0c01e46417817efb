// Points in software: squares, discs and sprites. Their fragments are stored one by one.
#include <algorithm>
#include <cmath>

#include "client/context/swrast/raster_procs.h"
#include "client/context/texture/active_unit.h"
#include "client/state/fog_factor.h"
#include "client/state/stages.h"
#include "client/swrast/color_buffer.h"
#include "client/swrast/fog_fragments.h"
#include "client/swrast/line_setup.h"
#include "client/swrast/triangle_setup.h"
#include "client/texture/texture_fragments.h"

namespace {

// Values that all fragments of a point share.
class Point {
 public:
  Point(ContextRecord* ctx, const SoftwareVertex* vertex)
      : ctx_(ctx),
        vertex_(vertex),
        buffer_(ctx->procs.drawBufferRecord[0]),
        program_(ctx->fragmentPrograms.softwareShader && ctx->soft.il.fragment),
        distance_(fogDistance(ctx, *vertex)) {
    constexpr int secondary = 8;  // offset in floats from the primary colour of the same face
    for (int c = 0; c < 4; ++c) {
      const float scale = buffer_ ? buffer_->scale[c] : 1;
      color_[c] = vertex->color[c] * scale;
      secondary_[c] = vertex->color[c + secondary] * scale;
    }
    depth_ = clampDepth(ctx, wideDepth(double{vertex->window[2]} * ctx->entry.buffers.depth.scale));
    fragment_.w = vertex->window[3];
    fragment_.facing = ctx->soft.span.facing;
    if (ctx->procs.raster[RASTER_FOG]) fragment_.fog = __glGetFogValue(ctx, vertex, 1);
    if (program_) takeProgramInputs();
  }

  // Applies the textures; for programs, sets only the coordinates. All fragments of a point have the same ones, while
  // those of a sprite cover the whole texture.
  void texture(const float* spriteCoordinates = nullptr, int spriteSize = 0) {
    std::copy_n(color_, 4, fragment_.colour);
    std::copy_n(secondary_, 4, fragment_.secondaryColour);
    if (program_) {
      for (int unit = 0; spriteCoordinates && unit < ctx_->limits.textureCoords; ++unit) {
        if (!ctx_->attribs.point.replacesCoordinates(unit)) continue;
        const float whole[] = {spriteCoordinates[0], spriteCoordinates[1], 0, 1};
        std::copy_n(whole, 4, fragment_.texture[unit]);
      }
      return;
    }
    SpanRecord& span = ctx_->soft.span;  // a combiner may read the textures of all units
    span.textured = {0, color_, secondary_};
    for (int unit = 0; unit < ctx_->limits.textureImageUnits; ++unit) {
      const bool replaced = spriteCoordinates && ctx_->attribs.point.replacesCoordinates(unit);
      const float* const v = vertex_->texture[std::min(unit, maxTextureCoords - 1)];
      for (int c = 0; c < 4; ++c) {
        span.start.texture[unit][c] = !replaced ? v[c] : c < 2 ? spriteCoordinates[c] : static_cast<float>(c == 3);
        span.xStep.texture[unit][c] = span.yStep.texture[unit][c] = 0;
      }
    }
    ActiveUnit active(ctx_);
    for (int unit = 0; unit < ctx_->limits.textureImageUnits; ++unit) {
      active.select(unit);
      const TextureObject* const texture = ctx_->texture.unit[unit].current;
      if (!(ctx_->procs.raster.unit[unit] & RASTER_TEXTURED) || !texture || !ctx_->procs.textureFragment[unit])
        continue;
      float rho = 1;
      if (spriteSize && ctx_->attribs.point.replacesCoordinates(unit)) {
        const TextureLevel& base = texture->levels[texture->parameters.clampedBaseLevel];
        rho = std::max(base.innerWidthF, base.innerHeightF) / static_cast<float>(spriteSize);
      }
      textureColor(ctx_, span.start.texture[unit], rho, fragment_.colour);
    }
    if (sumsColors(ctx_))
      for (int c = 0; c < 3; ++c)
        fragment_.colour[c] = std::min(fragment_.colour[c] + secondary_[c], buffer_ ? buffer_->scale[c] : 1);
  }

  // `finish` is called for each output colour, before the fragment is stored.
  void store(int x, int y, auto finish) {
    fragment_.x = x;
    fragment_.y = y;
    fragment_.z = depth_;
    if (program_) {
      __glRunILFragmentShaderProgram(ctx_, &fragment_, IL_RUN_POINT);
      if (ctx_->soft.il.fragment->killed) return;
    } else {
      for (int b = 0; b < 4; ++b) std::copy_n(fragment_.colour, 4, fragment_.outputColour[b]);
    }
    __glFogPoint(ctx_, vertex_, &fragment_, distance_);
    for (auto& color : fragment_.outputColour) finish(color);
    // Without tests procs.store is the buffer's own routine, which does not clip to the window.
    (ctx_->procs.store == ctx_->procs.storeNext ? __glDoStore : ctx_->procs.store)(ctx_, &fragment_);
  }
  void store(int x, int y) {
    store(x, y, [](float*) {});
  }

 private:
  void takeProgramInputs() {
    ctx_->soft.il.fragment->cachedX = ctx_->soft.il.fragment->cachedY = -1;
    std::copy_n(vertex_->texture[0], 4 * ctx_->limits.textureCoords, fragment_.texture[0]);
    std::copy_n(vertex_->texture[softwareVertexSets], 4 * softwareVertexGenerics, fragment_.generic[0]);
  }

  ContextRecord* ctx_;
  const SoftwareVertex* vertex_;
  const ColorBufferRecord* buffer_;
  bool program_;
  float distance_;
  float color_[4], secondary_[4];
  std::uint32_t depth_;
  FragmentRecord fragment_ = {};
};

int whole(float value) { return static_cast<int>(std::floor(value)); }

// The square's first pixel along one axis.
int firstPixel(float centre, int size) { return whole(size % 2 ? centre : centre + 0.5f) - size / 2; }

int pixelSize(ContextRecord* ctx, SoftwareVertex* vertex) {
  return __glCalcAliasedPointSize(ctx, __glCalcAttenuatedPointSize(ctx, vertex));
}
float smoothSize(ContextRecord* ctx, SoftwareVertex* vertex) {
  return __glCalcSmoothPointSize(ctx, __glCalcAttenuatedPointSize(ctx, vertex));
}

// Calls `visit(x, y, cover)` for each pixel that the disc touches.
void eachCovered(const SoftwareVertex* vertex, float size, auto visit) {
  const float x = vertex->window[0], y = vertex->window[1], radius = size / 2;
  for (int py = whole(y - radius); py <= whole(y + radius); ++py)
    for (int px = whole(x - radius); px <= whole(x + radius); ++px)
      if (const float cover =
              __glPointCover(static_cast<float>(px) + 1 - x, static_cast<float>(py) + 1 - y, radius * radius);
          cover != 0)
        visit(px, py, cover);
}

}  // namespace

extern "C" {

// Share of the pixel's 16 sample points that are inside the disc.
float __glPointCover(float dx, float dy, float radiusSquared) {
  int covered = 0;
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      const float x = dx - 0.875f + static_cast<float>(i) / 4, y = dy - 0.875f + static_cast<float>(j) / 4;
      covered += radiusSquared - x * x >= y * y;
    }
  }
  return static_cast<float>(covered) / 16;
}

void __glDrawAliasedPoint(ContextRecord* ctx, SoftwareVertex* vertex, int size) {
  if (!isNearWindow(vertex)) return;
  Point point(ctx, vertex);
  point.texture();
  const int x = firstPixel(vertex->window[0], size), y = firstPixel(vertex->window[1], size);
  for (int row = 0; row < size; ++row)
    for (int column = 0; column < size; ++column) point.store(x + column, y + row);
}

void __glDrawPointSprite(ContextRecord* ctx, SoftwareVertex* vertex, int size) {
  if (!isNearWindow(vertex)) return;
  Point point(ctx, vertex);
  const int x = firstPixel(vertex->window[0], size), y = firstPixel(vertex->window[1], size);
  const bool upwards = (ctx->attribs.point.spriteOrigin == GL_LOWER_LEFT) != ctx->entry.yInverted;
  const auto across = [&](int pixel, int axis) {
    const float fromCentre = static_cast<float>(pixel) + 0.5f - vertex->window[axis];
    return std::clamp(0.5f + fromCentre / static_cast<float>(size), 0.0f, 1.0f);
  };
  for (int row = 0; row < size; ++row) {
    for (int column = 0; column < size; ++column) {
      const float up = across(y + row, 1);
      const float coordinates[] = {across(x + column, 0), upwards ? up : 1 - up};
      point.texture(coordinates, size);
      point.store(x + column, y + row);
    }
  }
}

void __glDrawAntiAliasedRGBPoint(ContextRecord* ctx, SoftwareVertex* vertex, float size) {
  if (!isNearWindow(vertex)) return;
  Point point(ctx, vertex);
  point.texture();
  eachCovered(vertex, size,
              [&](int x, int y, float cover) { point.store(x, y, [cover](float* color) { color[3] *= cover; }); });
}

void __glDrawAntiAliasedCIPoint(ContextRecord* ctx, SoftwareVertex* vertex, float size) {
  if (!isNearWindow(vertex)) return;
  Point point(ctx, vertex);
  point.texture();
  eachCovered(vertex, size, [&](int x, int y, float cover) {
    point.store(x, y, [cover](float* color) { color[0] = __glBuildAntiAliasIndex(color[0], cover); });
  });
}

#define POINT_BY_SIZE(name, draw, fixed, varying)                                                                    \
  void __glRender##name(ContextRecord* ctx, SoftwareVertex* vertex) { draw(ctx, vertex, ctx->attribs.point.fixed); } \
  void __glRenderAttenuated##name(ContextRecord* ctx, SoftwareVertex* vertex) {                                      \
    draw(ctx, vertex, varying(ctx, vertex));                                                                         \
  }
POINT_BY_SIZE(AliasedPoint, __glDrawAliasedPoint, aliasedSize, pixelSize)
POINT_BY_SIZE(PointSprite, __glDrawPointSprite, aliasedSize, pixelSize)
POINT_BY_SIZE(AntiAliasedRGBPoint, __glDrawAntiAliasedRGBPoint, smoothSize, smoothSize)
POINT_BY_SIZE(AntiAliasedCIPoint, __glDrawAntiAliasedCIPoint, smoothSize, smoothSize)
#undef POINT_BY_SIZE

void __glRenderAliasedPoint1(ContextRecord* ctx, SoftwareVertex* vertex) { __glDrawAliasedPoint(ctx, vertex, 1); }
void __glRenderAliasedPoint1_NoTex(ContextRecord* ctx, SoftwareVertex* vertex) { __glDrawAliasedPoint(ctx, vertex, 1); }

}  // extern "C"
