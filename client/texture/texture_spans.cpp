// Two-dimensional textures of spans, a row of fragments at a time: where they read the texture, how fine it must be
// there, its samples (texture_rows.h) and what the environment makes of them. Each number is the product and sum of the
// same ones as in texture_fragments.cpp: both ways must give the same pixels.
#include "client/texture/texture_spans.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>

#include "client/context/context.h"
#include "client/texture/level_choice.h"
#include "client/texture/texture_fragments.h"
#include "client/texture/texture_rows.h"

namespace {

// How far the coordinates change over a pixel in x and in y: rho, for four fragments at once.
class Footprint {
 public:
  Footprint(const SpanRecord& span, int unit, const TextureLevel& base)
      : width_(_mm_set1_ps(base.innerWidthF)), height_(_mm_set1_ps(base.innerHeightF)) {
    for (int c = 0; c < 4; ++c) {
      x_[c] = _mm_set1_ps(span.texXStep[c][unit] / 2);
      y_[c] = _mm_set1_ps(span.texYStep[c][unit] / 2);
    }
  }
  __m128 rhoAt(__m128 s, __m128 t, __m128 q) const {
    const auto inverse = [](__m128 of) { return _mm_andnot_ps(_mm_cmpeq_ps(of, _mm_setzero_ps()), 1 / of); };
    const auto change = [&](const __m128(&half)[4]) {
      const __m128 before = inverse(q - half[3]), behind = inverse(q + half[3]);
      const __m128 ds = ((s + half[0]) * behind - (s - half[0]) * before) * width_;
      const __m128 dt = ((t + half[1]) * behind - (t - half[1]) * before) * height_;
      return ds * ds + dt * dt;
    };
    return _mm_sqrt_ps(_mm_max_ps(change(y_), change(x_)));  // of numbers that are none, the second one counts
  }

 private:
  __m128 x_[4], y_[4], width_, height_;
};

// Where a row's fragments read the texture, and rho where it is measured.
struct alignas(16) Places {
  RowNumbers s, t, r, rho;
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
  void take(int count, const Footprint* footprint, Places& places) {
    for (int i = 0; i < count; i += 4) {
      __m128 v[4];
      for (__m128& one : v) one = value_, value_ = _mm_add_ps(value_, step_);
      _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
      if (footprint) _mm_store_ps(places.rho + i, footprint->rhoAt(v[0], v[1], v[3]));
      const __m128 inverse = 1 / v[3];
      _mm_store_ps(places.s + i, v[0] * inverse);
      _mm_store_ps(places.t + i, v[1] * inverse);
      _mm_store_ps(places.r + i, v[2] * inverse);
    }
  }

 private:
  __m128 value_, step_;
};

// Is rho below 1 for all of the span, beyond doubt? Then nothing has to be measured. The change of s/q over a step has
// ds q - s dq above q² less a quarter of dq²: the first is linear along the span, so that its ends have the extremes.
bool isMagnified(const SpanRecord& span, int unit, const TextureLevel& base) {
  const auto both = [unit](const float(&values)[4][fragmentSets]) {
    return _mm_setr_ps(values[0][unit], values[1][unit], values[0][unit], values[1][unit]);
  };
  const float stepQ = span.texXStep[3][unit], rowQ = span.texYStep[3][unit], first = span.texStart[3][unit];
  const auto steps = static_cast<float>(span.length - 1);
  const float last = first + steps * stepQ, least = std::min(first, last);
  const float turn = std::max(std::fabs(stepQ), std::fabs(rowQ));
  if (!(least > 2 * turn)) return false;
  // Lanes: s and t at the first fragment, s and t at the last one.
  const __m128 size = _mm_setr_ps(base.innerWidthF, base.innerHeightF, base.innerWidthF, base.innerHeightF);
  const __m128 step = both(span.texXStep), row = both(span.texYStep), q = _mm_setr_ps(first, first, last, last);
  const __m128 place = _mm_add_ps(both(span.texStart), _mm_mul_ps(_mm_setr_ps(0, 0, steps, steps), step));
  const auto change = [&](__m128 by, float byQ) {
    const __m128 texels = _mm_mul_ps(size, _mm_sub_ps(_mm_mul_ps(by, q), _mm_mul_ps(place, _mm_set1_ps(byQ))));
    return _mm_mul_ps(texels, texels);
  };
  const __m128 x = change(step, stepQ), y = change(row, rowQ);
  const __m128 squares =
      _mm_add_ps(_mm_shuffle_ps(x, y, _MM_SHUFFLE(2, 0, 2, 0)), _mm_shuffle_ps(x, y, _MM_SHUFFLE(3, 1, 3, 1)));
  const float below = least * least - turn * turn;
  // Far from the origin coordinates are too coarse to tell.
  const __m128 far = _mm_mul_ps(_mm_andnot_ps(_mm_set1_ps(-0.0f), place), size);
  return !_mm_movemask_ps(_mm_or_ps(_mm_cmpnlt_ps(squares, _mm_set1_ps(0.98f * below * below)),
                                    _mm_cmpnlt_ps(far, _mm_set1_ps(8192 * least))));
}

// From rho. Magnified fragments need no logarithm: their filters do not ask for the level of detail.
class DetailLevel {
 public:
  DetailLevel(const ContextRecord* ctx, const TextureObject* texture, int unit)
      : bias_(lodBiasOf(ctx, texture, unit)),
        least_(texture->parameters.minLod),
        most_(texture->parameters.maxLod),
        magnified_(texture->magnifyBelow),
        plain_(bias_ == 0 && least_ <= magnified_) {}
  bool isPlain() const { return plain_; }
  float at(float rho) const {
    if (plain_ && rho <= 1) return magnified_;
    return clampLod(lodOf(rho) + bias_, least_, most_);
  }

 private:
  float bias_, least_, most_, magnified_;
  bool plain_;
};

// What a filter's procedure does.
struct Filter {
  TextureFilterProc proc;
  bool linear, mixesLevels, nearestLevel;

  explicit Filter(TextureFilterProc filter)
      : proc(filter),
        linear(filter == __glLinearFilter || filter == __glLMNFilter || filter == __glLMLFilter),
        mixesLevels(filter == __glNMLFilter || filter == __glLMLFilter),
        nearestLevel(filter == __glNMNFilter || filter == __glLMNFilter) {}
  LevelChoice levels(const TextureObject* texture, float lambda) const {
    if (mixesLevels) return levelsAround(texture, lambda);
    return nearestLevel ? ::nearestLevel(texture, lambda) : LevelChoice{texture->parameters.clampedBaseLevel, 0};
  }
};

class Sampler {
 public:
  Sampler(ContextRecord* ctx, TextureObject* texture, const Places& at, std::uint32_t alive, float (*texels)[4])
      : ctx_(ctx), texture_(texture), at_(at), alive_(alive), texels_(texels) {}

  // All fragments have the same level of detail.
  void sample(float lambda, int count) const {
    const Filter filter(lambda <= texture_->magnifyBelow ? texture_->magFilter : texture_->minFilter);
    const LevelChoice levels = filter.levels(texture_, lambda);
    RowNumbers lambdas, weights;
    const bool mixes = filter.mixesLevels && levels.weight > 0;
    if (mixes) std::fill_n(weights, count, levels.weight);
    if (sampleLevels(filter, levels.index, mixes ? weights : nullptr, 0, count)) return;
    std::fill_n(lambdas, count, lambda);
    sampleEach(filter, lambdas, 0, count);
  }
  // Those that read the same levels are sampled at once.
  void sample(const RowNumbers& lambda, int count) const {
    const Filter larger(texture_->magFilter), smaller(texture_->minFilter);
    const float magnifyBelow = texture_->magnifyBelow;
    for (int first = 0, end; first < count; first = end) {
      const bool magnified = lambda[first] <= magnifyBelow;
      const Filter& filter = magnified ? larger : smaller;
      const LevelChoice levels = filter.levels(texture_, lambda[first]);
      RowNumbers weights;
      weights[0] = levels.weight;
      for (end = first + 1; end < count && (lambda[end] <= magnifyBelow) == magnified; ++end) {
        if (magnified) continue;
        const LevelChoice next = filter.levels(texture_, lambda[end]);
        if (next.index != levels.index) break;
        weights[end - first] = next.weight;
      }
      const bool mixes = filter.mixesLevels && levels.index < texture_->highestLevel;
      if (!sampleLevels(filter, levels.index, mixes ? weights : nullptr, first, end - first))
        sampleEach(filter, lambda, first, end);
    }
  }

 private:
  // `weights` are those of the next smaller level; null: it is not read. False: there are no rows of the format.
  bool sampleLevels(const Filter& filter, int index, const float* weights, int first, int count) const {
    const TextureLevel* const level = texture_->levels + index;
    const float *const s = at_.s + first, *const t = at_.t + first;
    float(*const texels)[4] = texels_ + first;
    if (!sampleRow(ctx_, texture_, *level, filter.linear, s, t, count, texels)) return false;
    if (!weights) return true;
    alignas(16) float smaller[rowLength][4];
    if (!sampleRow(ctx_, texture_, level[1], filter.linear, s, t, count, smaller)) return false;
    for (int i = 0; i < count; ++i) {
      const float weight = weights[i];
      float mixed[4];
      for (int c = 0; c < 4; ++c) mixed[c] = (1 - weight) * texels[i][c] + weight * smaller[i][c];
      std::copy_n(mixed, 4, texels[i]);
    }
    return true;
  }

  void sampleEach(const Filter& filter, const RowNumbers& lambda, int first, int end) const {
    constexpr float nothing[] = {0, 0, 0, 1};
    for (int i = first; i < end; ++i) {
      if (!(alive_ << i >> 31)) continue;
      std::copy_n(nothing, 4, texels_[i]);
      filter.proc(ctx_, texture_, lambda[i], at_.s[i], at_.t[i], at_.r[i], texels_[i]);
    }
  }

  ContextRecord* ctx_;
  TextureObject* texture_;
  const Places& at_;
  std::uint32_t alive_;
  float (*texels_)[4];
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
  const TextureLevel& base = texture->levels[texture->parameters.clampedBaseLevel];
  const DetailLevel detail(ctx, texture, unit);
  const TextureEnvProc environment = ctx->procs.textureEnvironment[unit];
  const bool magnifies = apply == __glFastTextureFragment;
  const bool even = magnifies || !sized || (detail.isPlain() && isMagnified(span, unit, base));
  const Footprint footprint(span, unit, base);
  const float evenDetail = magnifies ? texture->magnifyBelow : detail.at(0);
  const bool modulates = environment == __glTextureModulateRGBA || environment == __glTextureModulateRGB;
  const bool keepsAlpha = environment == __glTextureModulateRGB;
  ColorBufferRecord* const buffer = ctx->procs.drawBufferRecord[0];

  for (int first = 0; first < span.length; first += rowLength) {
    const int count = std::min(rowLength, span.length - first);
    const std::uint32_t alive = stippled ? span.maskWords[first / rowLength] : ~0u;
    Places at;
    steps.take(count, even ? nullptr : &footprint, at);
    alignas(16) float texels[rowLength][4];
    const Sampler sampler(ctx, texture, at, alive, texels);
    if (even) {
      sampler.sample(evenDetail, count);
    } else {
      for (int i = 0; i < count; ++i) at.rho[i] = detail.at(at.rho[i]);
      sampler.sample(at.rho, count);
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
