// Two-dimensional textures of spans. All that a span's fragments share is worked out once, a level of detail's four
// samples and a footprint's axes lie side by side in one vector, and so do the channels of a colour. Each number is the
// product and sum of the same ones as in texture_fragments.cpp and texture_filters.cpp: both ways must give the same
// pixels.
#include "client/texture/texture_spans.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "client/context/context.h"
#include "client/texture/texel_fetch.h"
#include "client/texture/texture_fragments.h"

namespace {

using Four = __m128;
using FourInts = __m128i;

template <int lane>
Four spread(Four v) {
  return _mm_shuffle_ps(v, v, _MM_SHUFFLE(lane, lane, lane, lane));
}
Four spread(float v) { return _mm_set1_ps(v); }
Four choose(Four where, Four yes, Four no) { return _mm_or_ps(_mm_and_ps(where, yes), _mm_andnot_ps(where, no)); }
FourInts choose(FourInts where, FourInts yes, FourInts no) {
  return _mm_or_si128(_mm_and_si128(where, yes), _mm_andnot_si128(where, no));
}
// The first two numbers of each.
Four pairs(const float* low, const float* high) {
  return _mm_loadh_pi(_mm_loadl_pi(_mm_setzero_ps(), reinterpret_cast<const __m64*>(low)),
                      reinterpret_cast<const __m64*>(high));
}
FourInts pairs(const int* low, const int* high) {
  return _mm_unpacklo_epi64(_mm_loadl_epi64(reinterpret_cast<const FourInts*>(low)),
                            _mm_loadl_epi64(reinterpret_cast<const FourInts*>(high)));
}

// How far the coordinates change over a pixel in x and in y: rho, without its root.
class Footprint {
 public:
  Footprint(const SpanRecord& span, int unit, const TextureLevel& base)
      : size_(_mm_setr_ps(base.innerWidthF, base.innerHeightF, 0, 0)) {
    for (int c = 0; c < 4; ++c) {
      const float x = span.texXStep[c][unit] / 2, y = span.texYStep[c][unit] / 2;
      half_[c] = _mm_setr_ps(-x, x, -y, y);
    }
  }
  float squareAt(Four v) const {
    const Four q = _mm_add_ps(spread<3>(v), half_[3]);
    const Four inverse = _mm_andnot_ps(_mm_cmpeq_ps(q, _mm_setzero_ps()), _mm_div_ps(spread(1.0f), q));
    const Four s = _mm_mul_ps(_mm_add_ps(spread<0>(v), half_[0]), inverse);
    const Four t = _mm_mul_ps(_mm_add_ps(spread<1>(v), half_[1]), inverse);
    // In each vector: before and behind in x, before and behind in y.
    const Four before = _mm_shuffle_ps(s, t, _MM_SHUFFLE(2, 0, 2, 0));
    const Four behind = _mm_shuffle_ps(s, t, _MM_SHUFFLE(3, 1, 3, 1));
    const Four size = _mm_shuffle_ps(size_, size_, _MM_SHUFFLE(1, 1, 0, 0));
    const Four change = _mm_mul_ps(_mm_sub_ps(behind, before), size);
    const Four squares = _mm_mul_ps(change, change);
    const Four sums = _mm_add_ps(squares, _mm_movehl_ps(squares, squares));
    return std::max(_mm_cvtss_f32(sums), _mm_cvtss_f32(spread<1>(sums)));
  }

 private:
  Four half_[4], size_;
};

// Texels of four bytes.
struct Words {
  FourInts opaque;  // over formats whose fourth byte means nothing
  bool blueFirst;
  Four border;  // in the order of the bytes

  Four read(const TextureLevel& level, int place) const {
    std::uint32_t word;
    std::memcpy(&word, static_cast<const std::uint8_t*>(level.image) + std::ptrdiff_t{place} * 4, sizeof word);
    const FourInts zero = _mm_setzero_si128();
    const FourInts bytes = _mm_or_si128(_mm_cvtsi32_si128(static_cast<int>(word)), opaque);
    return _mm_mul_ps(_mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_unpacklo_epi8(bytes, zero), zero)), spread(1 / 255.0f));
  }
  Four inOrder(Four color) const { return blueFirst ? _mm_shuffle_ps(color, color, _MM_SHUFFLE(3, 0, 1, 2)) : color; }
};

constexpr float unlimited = std::numeric_limits<float>::infinity();

// How far from the edges a coordinate may lie: half a texel, or none, or half a texel outside. NaN: of a mode that
// turns.
float marginOf(GLenum mode) {
  switch (mode) {
    case GL_REPEAT:
      return -unlimited;
    case GL_CLAMP_TO_EDGE:
      return 0.5f;
    case GL_CLAMP:
      return 0;
    case GL_CLAMP_TO_BORDER:
      return -0.5f;
    default:
      return std::numeric_limits<float>::quiet_NaN();
  }
}

class Sampler {
 public:
  Sampler(ContextRecord* ctx, TextureObject* texture) : texture_(*texture), ctx_(ctx) {
    const TexParameters& p = texture->parameters;
    const float s = marginOf(p.wrapS), t = marginOf(p.wrapT);
    margin_ = _mm_setr_ps(s, t, s, t);
    repeats_ = _mm_cmpeq_ps(margin_, spread(-unlimited));
    reachesBorder_ = (s <= 0 && s > -unlimited) || (t <= 0 && t > -unlimited);
    const TextureLevel& base = texture->levels[p.clampedBaseLevel];
    const auto isPower = [](int size) { return size > 0 && (size & (size - 1)) == 0; };
    const bool fits = s == s && t == t && (p.wrapS != GL_REPEAT || isPower(base.innerWidth)) &&
                      (p.wrapT != GL_REPEAT || isPower(base.innerHeight));
    quick_ = fits && texture->linear == __glLinearFilter2 && hasWords(base);
    if (!quick_) return;
    const TexelFormatId id = base.format->id;
    words_.blueFirst = id == TEXEL_BGRA8 || id == TEXEL_BGRX8;
    const bool opaque = id == TEXEL_BGRX8 || id == TEXEL_RGBX8;
    words_.opaque = _mm_cvtsi32_si128(opaque ? static_cast<int>(0xFF000000u) : 0);
    const float* border = p.borderColor;
    words_.border = words_.inOrder(_mm_setr_ps(border[0], border[1], border[2], opaque ? 1 : border[3]));
  }

  // At normalised coordinates.
  Four at(float lambda, float s, float t, float r) const {
    const TextureFilterProc filter = lambda <= texture_.magnifyBelow ? texture_.magFilter : texture_.minFilter;
    if (quick_) {
      const int base = texture_.parameters.clampedBaseLevel;
      if (filter == __glLinearFilter) return one(texture_.levels[base], s, t);
      if (filter == __glLMLFilter) {
        const float level = static_cast<float>(base) + lambda;
        if (level >= static_cast<float>(texture_.highestLevel))
          return one(texture_.levels[texture_.highestLevel], s, t);
        const float whole = floorOf(level);
        const TextureLevel* const larger = &texture_.levels[static_cast<int>(whole)];
        if (hasWords(larger[0]) && hasWords(larger[1])) return both(larger[0], larger[1], level - whole, s, t);
      }
    }
    alignas(16) float texel[4] = {0, 0, 0, 1};
    filter(ctx_, &texture_, lambda, s, t, r, texel);
    return _mm_load_ps(texel);
  }

 private:
  bool hasWords(const TextureLevel& level) const {
    return level.format && level.format->id >= TEXEL_BGRA8 && level.format->id <= TEXEL_RGBX8 && level.image &&
           !level.border && level.fetch == level.format->fetch2D;
  }

  // The texels around a point. Lanes: s and t in the first level, s and t in the second.
  struct Places {
    alignas(16) int near[4], far[4];
    Four weights;  // of the far ones
  };

  template <int first>
  Four sum(const TextureLevel& level, const Places& places) const {
    const Four far = places.weights, near = _mm_sub_ps(spread(1.0f), far);
    // Left and right by turns; the near row, then the far one.
    const Four across = _mm_unpacklo_ps(spread<first>(near), spread<first>(far));
    const Four down = _mm_shuffle_ps(near, far, _MM_SHUFFLE(first + 1, first + 1, first + 1, first + 1));
    const Four corner = _mm_mul_ps(across, down);
    const int x0 = places.near[first], x1 = places.far[first], y0 = places.near[first + 1], y1 = places.far[first + 1];
    const auto texel = [&](int x, int y) {
      if (reachesBorder_ && (static_cast<unsigned>(x) >= static_cast<unsigned>(level.innerWidth) ||
                             static_cast<unsigned>(y) >= static_cast<unsigned>(level.innerHeight)))
        return words_.border;
      return words_.read(level, y * level.width + x);
    };
    Four color = _mm_mul_ps(spread<0>(corner), texel(x0, y0));
    color = _mm_add_ps(color, _mm_mul_ps(spread<1>(corner), texel(x1, y0)));
    color = _mm_add_ps(color, _mm_mul_ps(spread<2>(corner), texel(x0, y1)));
    return _mm_add_ps(color, _mm_mul_ps(spread<3>(corner), texel(x1, y1)));
  }

  Places placesIn(const TextureLevel& first, const TextureLevel& second, float s, float t) const {
    const Four size = pairs(&first.innerWidthF, &second.innerWidthF);
    const FourInts count = pairs(&first.innerWidth, &second.innerWidth), one = _mm_set1_epi32(1);
    Four u = _mm_mul_ps(_mm_setr_ps(s, t, s, t), size);
    u = _mm_min_ps(_mm_max_ps(u, margin_), _mm_sub_ps(size, margin_));
    u = _mm_sub_ps(u, spread(0.5f));
    FourInts near = _mm_cvttps_epi32(u);
    Four whole = _mm_cvtepi32_ps(near);
    const Four above = _mm_cmpgt_ps(whole, u);
    near = _mm_add_epi32(near, _mm_castps_si128(above));
    whole = _mm_sub_ps(whole, _mm_and_ps(above, spread(1.0f)));
    // So large that there are no fractions, and perhaps too large for an integer.
    const Four exact = _mm_cmplt_ps(_mm_andnot_ps(spread(-0.0f), u), spread(8388608.0f));
    Places places;
    places.weights = _mm_and_ps(exact, _mm_sub_ps(u, whole));
    FourInts far = _mm_add_epi32(near, one);
    const FourInts mask = _mm_sub_epi32(count, one), repeats = _mm_castps_si128(repeats_);
    near = choose(repeats, _mm_and_si128(near, mask), near);
    // At an edge nothing is taken from the texel behind it.
    const FourInts behind = reachesBorder_ ? _mm_setzero_si128() : _mm_cmpeq_epi32(far, count);
    far = choose(repeats, _mm_and_si128(far, mask), _mm_add_epi32(far, behind));
    _mm_store_si128(reinterpret_cast<FourInts*>(places.near), near);
    _mm_store_si128(reinterpret_cast<FourInts*>(places.far), far);
    return places;
  }

  Four one(const TextureLevel& level, float s, float t) const {
    const Places places = placesIn(level, level, s, t);
    return words_.inOrder(sum<0>(level, places));
  }
  Four both(const TextureLevel& larger, const TextureLevel& smaller, float weight, float s, float t) const {
    const Places places = placesIn(larger, smaller, s, t);
    const Four a = sum<0>(larger, places), b = sum<2>(smaller, places);
    return words_.inOrder(_mm_add_ps(_mm_mul_ps(spread(1 - weight), a), _mm_mul_ps(spread(weight), b)));
  }

  TextureObject& texture_;
  ContextRecord* ctx_;
  Four margin_, repeats_;
  Words words_;
  bool reachesBorder_, quick_;
};

// From the square of rho. Magnified fragments need no logarithm: their filters do not ask for the level of detail.
class DetailLevel {
 public:
  DetailLevel(const ContextRecord* ctx, const TextureObject* texture, int unit)
      : bias_(lodBiasOf(ctx, texture, unit)),
        least_(texture->parameters.minLod),
        most_(texture->parameters.maxLod),
        magnified_(texture->magnifyBelow),
        plain_(bias_ == 0 && least_ <= magnified_) {}
  float at(float square) const {
    if (plain_ && square <= 1) return magnified_;
    return clampLod(lodOf(std::sqrt(square)) + bias_, least_, most_);
  }

 private:
  float bias_, least_, most_, magnified_;
  bool plain_;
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
  const Sampler sampler(ctx, texture);
  const Footprint footprint(span, unit, texture->levels[texture->parameters.clampedBaseLevel]);
  const DetailLevel detail(ctx, texture, unit);
  const bool magnifies = apply == __glFastTextureFragment;
  const TextureEnvProc environment = ctx->procs.textureEnvironment[unit];
  const bool modulates = environment == __glTextureModulateRGBA || environment == __glTextureModulateRGB;
  const Four kept = _mm_castsi128_ps(_mm_setr_epi32(0, 0, 0, environment == __glTextureModulateRGB ? -1 : 0));
  ColorBufferRecord* const buffer = ctx->procs.drawBufferRecord[0];

  const auto& start = span.texStart;
  const auto& steps = span.texXStep;
  Four v = _mm_setr_ps(start[0][unit], start[1][unit], start[2][unit], start[3][unit]);
  const Four step = _mm_setr_ps(steps[0][unit], steps[1][unit], steps[2][unit], steps[3][unit]);
  for (int i = 0; i < span.length; ++i, v = _mm_add_ps(v, step)) {
    Four color = _mm_loadu_ps(in[i]);
    if (stippled && !(span.maskWords[i / 32] << (i % 32) >> 31)) {
      _mm_storeu_ps(out[i], color);
      continue;
    }
    const float lambda = magnifies ? texture->magnifyBelow : detail.at(sized ? footprint.squareAt(v) : 0);
    const Four place = _mm_mul_ps(v, spread(1 / _mm_cvtss_f32(spread<3>(v))));
    const Four texel =
        sampler.at(lambda, _mm_cvtss_f32(place), _mm_cvtss_f32(spread<1>(place)), _mm_cvtss_f32(spread<2>(place)));
    if (modulates) {
      color = _mm_mul_ps(color, choose(kept, spread(1.0f), texel));
      _mm_storeu_ps(out[i], color);
      continue;
    }
    alignas(16) float sample[4];
    _mm_store_ps(sample, texel);
    _mm_storeu_ps(out[i], color);
    span.textured = {i, span.colorArray[i], span.secondaryArray[i]};
    environment(ctx, buffer, out[i], sample);
  }
  return true;
}
