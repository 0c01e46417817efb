// Two-dimensional textures of spans, a row of fragments at a time: where they read the texture, how fine it must be
// there, its samples (texture_rows.h) and what the environment makes of them. Each number is the product and sum of the
// same ones as in texture_fragments.cpp: no pixel may tell who drew it.
#include "client/texture/texture_spans.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>

#include "client/context/context.h"
#include "client/texture/level_choice.h"
#include "client/texture/texture_fragments.h"
#include "client/texture/texture_rows.h"

namespace {

// The coordinates of a row's fragments, multiplied by 1/w.
struct alignas(16) Places {
  RowNumbers s, t, r, q;
};

// From one fragment to the next. These are sums and no products, whose rounding would differ.
class Steps {
 public:
  Steps(const SpanRecord& span, int unit) {
    const auto& start = span.texStart;
    const auto& steps = span.texXStep;
    value_ = _mm_setr_ps(start[0][unit], start[1][unit], start[2][unit], start[3][unit]);
    step_ = _mm_setr_ps(steps[0][unit], steps[1][unit], steps[2][unit], steps[3][unit]);
  }
  void take(int count, Places& places) {
    for (int i = 0; i < count; i += 4) {
      __m128 v[4];
      for (__m128& one : v) one = value_, value_ = _mm_add_ps(value_, step_);
      _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
      _mm_store_ps(places.s + i, v[0]);
      _mm_store_ps(places.t + i, v[1]);
      _mm_store_ps(places.r + i, v[2]);
      _mm_store_ps(places.q + i, v[3]);
    }
  }

 private:
  __m128 value_, step_;
};

void project(Places& places, int count) {
  for (int i = 0; i < inFours(count); ++i) {
    const float inverse = 1 / places.q[i];
    places.s[i] *= inverse;
    places.t[i] *= inverse;
    places.r[i] *= inverse;
  }
}

// How far the coordinates change over a pixel in x and in y: rho, without its root.
class Footprint {
 public:
  Footprint(const SpanRecord& span, int unit, const TextureLevel& base)
      : width_(base.innerWidthF), height_(base.innerHeightF) {
    for (int c = 0; c < 4; ++c) x_[c] = span.texXStep[c][unit] / 2, y_[c] = span.texYStep[c][unit] / 2;
  }
  void measure(const Places& places, int count, RowNumbers& __restrict squares) const {
    for (int i = 0; i < inFours(count); ++i) {
      const auto inverse = [](float q) { return onlyIf(q != 0, 1 / q); };
      const auto change = [&](const float(&half)[4]) {
        const float before = inverse(places.q[i] - half[3]), behind = inverse(places.q[i] + half[3]);
        const float s = ((places.s[i] + half[0]) * behind - (places.s[i] - half[0]) * before) * width_;
        const float t = ((places.t[i] + half[1]) * behind - (places.t[i] - half[1]) * before) * height_;
        return s * s + t * t;
      };
      const float x = change(x_), y = change(y_);
      squares[i] = x < y ? y : x;
    }
  }

 private:
  float x_[4], y_[4], width_, height_;
};

// Is rho below 1 for all of the span, beyond doubt? Then nothing has to be measured. The change of s/q over a step has
// ds q - s dq above q² less a quarter of dq²: the first is linear along the span, so that its ends have the extremes.
bool isMagnified(const SpanRecord& span, int unit, const TextureLevel& base) {
  const auto& [startS, startT, startR, startQ] = span.texStart;
  const auto& [stepS, stepT, stepR, stepQ] = span.texXStep;
  const auto& [rowS, rowT, rowR, rowQ] = span.texYStep;
  const auto steps = static_cast<float>(span.length - 1);
  const float q[] = {startQ[unit], startQ[unit] + steps * stepQ[unit]}, least = std::min(q[0], q[1]);
  const float turn = std::max(std::fabs(stepQ[unit]), std::fabs(rowQ[unit]));
  const float below = least * least - turn * turn;
  if (!(least > 2 * turn)) return false;
  float sum = 0, farthest = 0;
  const auto add = [&](float start, float step, float row, float size) {
    float most = 0;
    for (int end = 0; end < 2; ++end) {
      const float place = start + (end ? steps : 0) * step;
      most = std::max({most, std::fabs(step * q[end] - place * stepQ[unit]), std::fabs(row * q[end] - place * rowQ[unit])});
      farthest = std::max(farthest, std::fabs(place) * size);
    }
    sum += most * size * most * size;
  };
  add(startS[unit], stepS[unit], rowS[unit], base.innerWidthF);
  add(startT[unit], stepT[unit], rowT[unit], base.innerHeightF);
  // Far from the origin coordinates are too coarse to tell.
  return farthest < 8192 * least && sum < 0.9f * below * below;
}

// From the square of rho. Magnified fragments need no logarithm: their filters do not ask for the level of detail.
class DetailLevel {
 public:
  DetailLevel(const ContextRecord* ctx, const TextureObject* texture, int unit)
      : bias_(lodBiasOf(ctx, texture, unit)),
        least_(texture->parameters.minLod),
        most_(texture->parameters.maxLod),
        magnified_(texture->magnifyBelow),
        plain_(bias_ == 0 && least_ <= magnified_) {}
  bool isPlain() const { return plain_; }
  float at(float square) const {
    if (plain_ && square <= 1) return magnified_;
    return clampLod(lodOf(std::sqrt(square)) + bias_, least_, most_);
  }

 private:
  float bias_, least_, most_, magnified_;
  bool plain_;
};

// Filters of the texture are chosen by the level of detail, and their procedures say what they do.
struct Filter {
  TextureFilterProc proc;
  bool linear() const { return proc == __glLinearFilter || proc == __glLMNFilter || proc == __glLMLFilter; }
  bool mixesLevels() const { return proc == __glNMLFilter || proc == __glLMLFilter; }
  LevelChoice levels(const TextureObject* texture, float lambda) const {
    if (mixesLevels()) return levelsAround(texture, lambda);
    if (proc == __glNMNFilter || proc == __glLMNFilter) return nearestLevel(texture, lambda);
    return {texture->parameters.clampedBaseLevel, 0};
  }
};

class Sampler {
 public:
  Sampler(ContextRecord* ctx, TextureObject* texture) : ctx_(ctx), texture_(texture) {}

  // All fragments have the same level of detail.
  void sample(const Places& at, float lambda, int count, std::uint32_t alive, float (*texels)[4]) const {
    const Filter filter = filterAt(lambda);
    RowNumbers weights;
    const LevelChoice levels = filter.levels(texture_, lambda);
    std::fill_n(weights, count, levels.weight);
    if (sampleLevels(filter, levels.index, weights, at, 0, count, texels)) return;
    for (int i = 0; i < count; ++i)
      if (alive << i >> 31) sampleOne(filter, at, i, lambda, texels[i]);
  }
  // Those that read the same levels are sampled at once.
  void sample(const Places& at, const RowNumbers& lambda, int count, std::uint32_t alive, float (*texels)[4]) const {
    for (int first = 0, end; first < count; first = end) {
      const Filter filter = filterAt(lambda[first]);
      const LevelChoice levels = filter.levels(texture_, lambda[first]);
      RowNumbers weights;
      weights[0] = levels.weight;
      for (end = first + 1; end < count; ++end) {
        const LevelChoice next = filter.levels(texture_, lambda[end]);
        if (next.index != levels.index || filterAt(lambda[end]).proc != filter.proc) break;
        weights[end - first] = next.weight;
      }
      if (sampleLevels(filter, levels.index, weights, at, first, end - first, texels + first)) continue;
      for (int i = first; i < end; ++i)
        if (alive << i >> 31) sampleOne(filter, at, i, lambda[i], texels[i]);
    }
  }

 private:
  Filter filterAt(float lambda) const {
    return {lambda <= texture_->magnifyBelow ? texture_->magFilter : texture_->minFilter};
  }

  // False: there are no rows of the format.
  bool sampleLevels(const Filter& filter, int index, const RowNumbers& weights, const Places& at, int first, int count,
                    float (*texels)[4]) const {
    const TextureLevel* const level = texture_->levels + index;
    const float *const s = at.s + first, *const t = at.t + first;
    if (!sampleRow(ctx_, texture_, *level, filter.linear(), s, t, count, texels)) return false;
    if (!filter.mixesLevels() || index >= texture_->highestLevel) return true;
    alignas(16) float smaller[rowLength][4];
    if (!sampleRow(ctx_, texture_, level[1], filter.linear(), s, t, count, smaller)) return false;
    for (int i = 0; i < count; ++i) {
      const float weight = weights[i];
      float mixed[4];
      for (int c = 0; c < 4; ++c) mixed[c] = (1 - weight) * texels[i][c] + weight * smaller[i][c];
      std::copy_n(mixed, 4, texels[i]);
    }
    return true;
  }

  void sampleOne(const Filter& filter, const Places& at, int i, float lambda, float (&texel)[4]) const {
    constexpr float nothing[] = {0, 0, 0, 1};
    std::copy_n(nothing, 4, texel);
    filter.proc(ctx_, texture_, lambda, at.s[i], at.t[i], at.r[i], texel);
  }

  ContextRecord* ctx_;
  TextureObject* texture_;
};

}  // namespace

bool textureSpan(ContextRecord* ctx, int unit, RhoProc rho, const float (*in)[4], float (*out)[4], bool stippled) {
  TextureObject* const texture = ctx->texture.unit[unit].current;
  const TextureFragmentProc apply = ctx->procs.textureFragment[unit];
  const bool sized = rho == __glComputePolygonRho;
  if (texture->dimension != 2 || texture->targetIndex == TEXTURE_CUBE_MAP ||
      (!sized && rho != __glNopPolygonRho && rho != __glNopLineRho) ||
      (apply == __glMipMapFragment && bumpUnitOfActive(ctx) >= 0))
    return false;

  SpanRecord& span = ctx->soft.span;
  Steps steps(span, unit);
  const Sampler sampler(ctx, texture);
  const TextureLevel& base = texture->levels[texture->parameters.clampedBaseLevel];
  const DetailLevel detail(ctx, texture, unit);
  const TextureEnvProc environment = ctx->procs.textureEnvironment[unit];
  const bool magnifies = apply == __glFastTextureFragment;
  const bool even = magnifies || !sized || (detail.isPlain() && isMagnified(span, unit, base));
  const float evenDetail = magnifies ? texture->magnifyBelow : detail.at(0);
  const bool modulates = environment == __glTextureModulateRGBA || environment == __glTextureModulateRGB;
  const bool keepsAlpha = environment == __glTextureModulateRGB;
  ColorBufferRecord* const buffer = ctx->procs.drawBufferRecord[0];

  for (int first = 0; first < span.length; first += rowLength) {
    const int count = std::min(rowLength, span.length - first);
    const std::uint32_t alive = stippled ? span.maskWords[first / rowLength] : ~0u;
    Places at;
    steps.take(count, at);
    alignas(16) float texels[rowLength][4];
    if (even) {
      project(at, count);
      sampler.sample(at, evenDetail, count, alive, texels);
    } else {
      RowNumbers lambda;
      Footprint(span, unit, base).measure(at, count, lambda);
      for (int i = 0; i < count; ++i) lambda[i] = detail.at(lambda[i]);
      project(at, count);
      sampler.sample(at, lambda, count, alive, texels);
    }

    if (modulates) {
      if (keepsAlpha)
        for (int i = 0; i < count; ++i) texels[i][3] = 1;
      if (stippled)
        for (int i = 0; i < count; ++i)
          if (!(alive << i >> 31)) std::fill_n(texels[i], 4, 1.0f);
      for (int i = 0; i < count; ++i) {
        float product[4];
        for (int c = 0; c < 4; ++c) product[c] = in[first + i][c] * texels[i][c];
        std::copy_n(product, 4, out[first + i]);
      }
      continue;
    }
    for (int i = 0; i < count; ++i) {
      const int fragment = first + i;
      if (in != out) std::copy_n(in[fragment], 4, out[fragment]);
      if (!(alive << i >> 31)) continue;
      span.textured = {fragment, span.colorArray[fragment], span.secondaryArray[fragment]};
      environment(ctx, buffer, out[fragment], texels[i]);
    }
  }
  return true;
}
