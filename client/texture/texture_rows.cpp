// Simple loops over rows, which the compiler can vectorise. All products and sums are those of texture_filters.cpp and
// texel_fetch.cpp, so that both give equal pixels.
#include "client/texture/texture_rows.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "client/context/context.h"
#include "client/context/texture/texel_format.h"
#include "client/context/texture/texture_procs.h"
#include "client/texture/texel_fetch.h"

namespace {

// Texel indices along one axis: the nearest to each point, or those on both sides and the weight of the second.
struct alignas(16) Axis {
  int first[rowRoom], second[rowRoom];
  RowNumbers weight;
};

// std::floor. Numbers from 2^23 on have no fraction, and may not fit into an int.
inline bool hasFraction(float u) { return std::fabs(u) < 8388608.0f; }
inline int wholeBelow(float u) {
  const int whole = static_cast<int>(u);
  return whole - (int{static_cast<float>(whole) > u} & int{hasFraction(u)});
}

bool isPower(int size) { return size > 0 && (size & (size - 1)) == 0; }

// findNearest and findPair return false if texels may be outside the level.
bool findNearest(ContextRecord* ctx, const float* place, float size, int texels, GLenum mode, int count,
                 Axis& __restrict axis) {
  const bool repeats = mode == GL_REPEAT && isPower(texels);
  eachFour(count, [&](int i) { axis.first[i] = wholeBelow(place[i] * size); });
  if (repeats)
    eachFour(count, [&](int i) { axis.first[i] &= texels - 1; });
  else
    for (int i = 0; i < count; ++i) __glResolveNearestWrap(ctx, place[i] * size, &axis.first[i], texels, mode);
  return repeats || mode == GL_CLAMP || mode == GL_CLAMP_TO_EDGE;
}

bool findPair(ContextRecord* ctx, const float* place, float size, int texels, GLenum mode, int count,
              Axis& __restrict axis) {
  if (mode == GL_REPEAT && isPower(texels)) {
    eachFour(count, [&](int i) {
      const float u = place[i] * size - 0.5f;
      const int whole = wholeBelow(u);
      axis.first[i] = whole & (texels - 1);
      axis.second[i] = (whole + 1) & (texels - 1);
      axis.weight[i] = onlyIf(hasFraction(u), u - static_cast<float>(whole));
    });
    return true;
  }
  if (mode == GL_CLAMP_TO_EDGE) {
    eachFour(count, [&](int i) {
      const float inner = place[i] * size > 0.5f ? place[i] * size : 0.5f;
      const float u = (inner < size - 0.5f ? inner : size - 0.5f) - 0.5f;
      axis.first[i] = static_cast<int>(u);
      axis.second[i] = std::min(axis.first[i] + 1, texels - 1);  // weight 0 if both are equal
      axis.weight[i] = u - static_cast<float>(axis.first[i]);
    });
    return true;
  }
  for (int i = 0; i < count; ++i) {
    float u = place[i] * size;
    __glResolveLinearWrap(ctx, &u, &axis.first[i], &axis.second[i], size, texels, mode);
    axis.weight[i] = u - floorOf(u);
  }
  return false;
}

// Returns a bit mask of points that read texels outside the level, and sets the indices of these texels to 0.
std::uint32_t maskOutsideTexels(Axis& axis, int texels, bool both, int count) {
  std::uint32_t outside = 0;
  for (int i = 0; i < count; ++i)
    for (int* const index : {&axis.first[i], both ? &axis.second[i] : &axis.first[i]}) {
      if (*index >= 0 && *index < texels) continue;
      *index = 0;
      outside |= 1u << i;
    }
  return outside;
}

struct Field {
  int shift, width;  // 0: the format lacks the channel
};

// Formats with one word per texel. 32-bit words have a channel in each byte.
template <class Word, Field red, Field green, Field blue, Field alpha>
struct Layout {
  static constexpr bool bytes = sizeof(Word) == 4, blueFirst = bytes && red.shift == 16;

  static __m128 read(const std::uint8_t* texels, int index) {
    Word word;
    std::memcpy(&word, texels + std::ptrdiff_t{index} * std::ptrdiff_t{sizeof word}, sizeof word);
    if constexpr (bytes) {
      const __m128i none = _mm_setzero_si128(), all = _mm_cvtsi32_si128(static_cast<int>(word));
      const __m128i channels = _mm_unpacklo_epi16(_mm_unpacklo_epi8(all, none), none);
      return _mm_mul_ps(_mm_cvtepi32_ps(channels), _mm_set1_ps(1 / 255.0f));
    } else {
      // The fields are not shifted. Smaller factors compensate for their positions.
      const __m128i masks = _mm_setr_epi32(mask(red), mask(green), mask(blue), mask(alpha));
      const __m128 factors = _mm_setr_ps(factor(red), factor(green), factor(blue), factor(alpha));
      return _mm_mul_ps(_mm_cvtepi32_ps(_mm_and_si128(_mm_set1_epi32(word), masks)), factors);
    }
  }
  static __m128 finish(__m128 color) {
    if constexpr (blueFirst) color = _mm_shuffle_ps(color, color, _MM_SHUFFLE(3, 0, 1, 2));
    if constexpr (alpha.width) return color;
    const __m128 colors = _mm_castsi128_ps(_mm_setr_epi32(-1, -1, -1, 0));
    return _mm_or_ps(_mm_and_ps(color, colors), _mm_setr_ps(0, 0, 0, 1));
  }

 private:
  static constexpr int mask(Field field) { return ((1 << field.width) - 1) << field.shift; }
  static constexpr float factor(Field field) {
    return field.width ? 1 / static_cast<float>((1 << field.width) - 1) / static_cast<float>(1 << field.shift) : 0;
  }
};

// The weights of the four texels around each point: upper, then lower row.
using Corners = RowNumbers[4];
void weighCorners(const Axis& x, const Axis& y, int count, Corners& __restrict corners) {
  eachFour(count, [&](int i) {
    const float right = x.weight[i], left = 1 - right, down = y.weight[i], up = 1 - down;
    corners[0][i] = left * up;
    corners[1][i] = right * up;
    corners[2][i] = left * down;
    corners[3][i] = right * down;
  });
}

template <class Layout>
void nearestRow(const std::uint8_t* image, std::ptrdiff_t pitch, const Axis& x, const Axis& y, int count,
                float (*texels)[4]) {
  for (int i = 0; i < count; ++i)
    _mm_storeu_ps(texels[i], Layout::finish(Layout::read(image + y.first[i] * pitch, x.first[i])));
}

template <class Layout>
void linearRow(const std::uint8_t* image, std::ptrdiff_t pitch, const Axis& x, const Axis& y, int count,
               float (*texels)[4]) {
  Corners corners;
  weighCorners(x, y, count, corners);
  for (int i = 0; i < count; ++i) {
    const std::uint8_t *const upper = image + y.first[i] * pitch, *const lower = image + y.second[i] * pitch;
    const auto part = [&](int corner, const std::uint8_t* row, int index) {
      return _mm_mul_ps(_mm_set1_ps(corners[corner][i]), Layout::read(row, index));
    };
    __m128 color = _mm_add_ps(part(0, upper, x.first[i]), part(1, upper, x.second[i]));
    color = _mm_add_ps(color, part(2, lower, x.first[i]));
    color = _mm_add_ps(color, part(3, lower, x.second[i]));
    _mm_storeu_ps(texels[i], Layout::finish(color));
  }
}

// Same for texels of four bytes, two points at a time.
template <class Layout>
[[gnu::target("avx2")]] void linearPairs(const std::uint8_t* image, std::ptrdiff_t pitch, const Axis& x, const Axis& y,
                                         int count, float (*texels)[4]) {
  Corners corners;
  weighCorners(x, y, count, corners);
  const __m256i halves = _mm256_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1);
  for (int i = 0; i < count; i += 2) {
    const int j = std::min(i + 1, count - 1);
    __m256 color = _mm256_setzero_ps();
    for (int corner = 0; corner < 4; ++corner) {
      const int *const column = corner & 1 ? x.second : x.first, *const row = corner & 2 ? y.second : y.first;
      const auto texel = [&](int point) __attribute__((always_inline)) {
        int word;
        std::memcpy(&word, image + row[point] * pitch + std::ptrdiff_t{column[point]} * 4, sizeof word);
        return word;
      };
      const __m128i both = _mm_insert_epi32(_mm_cvtsi32_si128(texel(i)), texel(j), 1);
      const __m256 channels = _mm256_mul_ps(_mm256_cvtepi32_ps(_mm256_cvtepu8_epi32(both)), _mm256_set1_ps(1 / 255.0f));
      double pair;
      std::memcpy(&pair, corners[corner] + i, sizeof pair);
      const __m256 weights = _mm256_permutevar8x32_ps(_mm256_castpd_ps(_mm256_set1_pd(pair)), halves);
      const __m256 part = _mm256_mul_ps(weights, channels);
      color = corner ? _mm256_add_ps(color, part) : part;
    }
    // With an odd count, the last point is processed twice. The undefined second result is overwritten by the first.
    _mm_storeu_ps(texels[j], Layout::finish(_mm256_extractf128_ps(color, 1)));
    _mm_storeu_ps(texels[i], Layout::finish(_mm256_castps256_ps128(color)));
  }
}

using RowProc = void (*)(const std::uint8_t* image, std::ptrdiff_t pitch, const Axis& x, const Axis& y, int count,
                         float (*texels)[4]);
struct RowProcs {
  RowProc nearest, linear, linearWide;  // linearWide: with AVX2
  int texelBytes;
};
template <class Layout, int texelBytes>
constexpr RowProcs rowsOf() {
  if constexpr (Layout::bytes) return {nearestRow<Layout>, linearRow<Layout>, linearPairs<Layout>, texelBytes};
  return {nearestRow<Layout>, linearRow<Layout>, linearRow<Layout>, texelBytes};
}
template <class Word, Field red, Field green, Field blue, Field alpha>
constexpr RowProcs rows = rowsOf<Layout<Word, red, green, blue, alpha>, sizeof(Word)>();

// Null procedures: the format is rare, or a texel is not a single word.
RowProcs rowProcsOf(TexelFormatId id) {
  using Byte = std::uint8_t;
  using Short = std::uint16_t;
  using Long = std::uint32_t;
  constexpr Field none{0, 0}, first{0, 8}, second{8, 8}, third{16, 8}, fourth{24, 8};
  switch (id) {
    case TEXEL_L8:
      return rows<Byte, first, first, first, none>;
    case TEXEL_A8:
      return rows<Byte, none, none, none, first>;
    case TEXEL_I8:
      return rows<Byte, first, first, first, first>;
    case TEXEL_LA8:
      return rows<Short, first, first, first, second>;
    case TEXEL_RGB565:
      return rows<Short, Field{11, 5}, Field{5, 6}, Field{0, 5}, none>;
    case TEXEL_ARGB4444:
      return rows<Short, Field{8, 4}, Field{4, 4}, Field{0, 4}, Field{12, 4}>;
    case TEXEL_ARGB1555:
      return rows<Short, Field{10, 5}, Field{5, 5}, Field{0, 5}, Field{15, 1}>;
    case TEXEL_BGRA8:
      return rows<Long, third, second, first, fourth>;
    case TEXEL_BGRX8:
      return rows<Long, third, second, first, none>;
    case TEXEL_RGBA8:
      return rows<Long, first, second, third, fourth>;
    case TEXEL_RGBX8:
      return rows<Long, first, second, third, none>;
    default:
      return {};
  }
}

}  // namespace

bool sampleRow(ContextRecord* ctx, TextureObject* texture, const TextureLevel& level, bool linear, const float* s,
               const float* t, int count, float (*texels)[4]) {
  if (!level.format || !level.image || level.border || level.fetch != level.format->fetch2D) return false;
  const RowProcs procs = rowProcsOf(level.format->id);
  if (!procs.nearest) return false;
  const TexParameters& p = texture->parameters;
  const auto find = linear ? findPair : findNearest;
  Axis x, y;
  std::uint32_t outside = 0;
  if (!find(ctx, s, level.innerWidthF, level.innerWidth, p.wrapS, count, x))
    outside = maskOutsideTexels(x, level.innerWidth, linear, count);
  if (!find(ctx, t, level.innerHeightF, level.innerHeight, p.wrapT, count, y))
    outside |= maskOutsideTexels(y, level.innerHeight, linear, count);
  static const bool wide = __builtin_cpu_supports("avx2");
  const RowProc sample = !linear ? procs.nearest : wide ? procs.linearWide : procs.linear;
  sample(static_cast<const std::uint8_t*>(level.image), std::ptrdiff_t{level.width} * procs.texelBytes, x, y, count,
         texels);
  for (; outside; outside &= outside - 1) {
    const int i = std::countr_zero(outside);
    constexpr float nothing[] = {0, 0, 0, 1};
    std::copy_n(nothing, 4, texels[i]);
    (linear ? texture->linear : texture->nearest)(ctx, texture, &level, s[i] * level.innerWidthF,
                                                  t[i] * level.innerHeightF, 0, texels[i]);
  }
  return true;
}
