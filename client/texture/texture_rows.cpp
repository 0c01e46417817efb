// Plain loops over rows of numbers, which the compiler turns into vectors. Each number is the product and sum of the same
// ones as in texture_filters.cpp and texel_fetch.cpp: no pixel may tell who drew it.
#include "client/texture/texture_rows.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

#include "client/context/context.h"
#include "client/context/texture/texel_format.h"
#include "client/context/texture/texture_procs.h"
#include "client/texture/texel_fetch.h"

namespace {

// Along one axis: the nearest texel of each point, or those on both sides and the weight of the second.
struct alignas(16) Axis {
  int first[rowRoom], second[rowRoom];
  RowNumbers weight;
};

// std::floor. Large numbers have no fractions, and some do not fit into an integer.
inline bool hasFraction(float u) { return std::fabs(u) < 8388608.0f; }
inline int wholeBelow(float u) {
  const int whole = static_cast<int>(u);
  return whole - (int{static_cast<float>(whole) > u} & int{hasFraction(u)});
}

bool isPower(int size) { return size > 0 && (size & (size - 1)) == 0; }

// Both are false when some texels may lie outside.
bool findNearest(ContextRecord* ctx, const float* place, float size, int texels, GLenum mode, int count,
                 Axis& __restrict axis) {
  const bool repeats = mode == GL_REPEAT && isPower(texels);
  for (int i = 0; i < inFours(count); ++i) axis.first[i] = wholeBelow(place[i] * size);
  if (repeats)
    for (int i = 0; i < inFours(count); ++i) axis.first[i] &= texels - 1;
  else
    for (int i = 0; i < inFours(count); ++i)
      __glResolveNearestWrap(ctx, place[i] * size, &axis.first[i], texels, mode);
  return repeats || mode == GL_CLAMP || mode == GL_CLAMP_TO_EDGE;
}

bool findPair(ContextRecord* ctx, const float* place, float size, int texels, GLenum mode, int count,
              Axis& __restrict axis) {
  if (mode == GL_REPEAT && isPower(texels)) {
    for (int i = 0; i < inFours(count); ++i) {
      const float u = place[i] * size - 0.5f;
      const int whole = wholeBelow(u);
      axis.first[i] = whole & (texels - 1);
      axis.second[i] = (whole + 1) & (texels - 1);
      axis.weight[i] = onlyIf(hasFraction(u), u - static_cast<float>(whole));
    }
    return true;
  }
  if (mode == GL_CLAMP_TO_EDGE) {
    for (int i = 0; i < inFours(count); ++i) {
      const float inner = place[i] * size > 0.5f ? place[i] * size : 0.5f;
      const float u = (inner < size - 0.5f ? inner : size - 0.5f) - 0.5f;
      axis.first[i] = static_cast<int>(u);
      axis.second[i] = std::min(axis.first[i] + 1, texels - 1);  // of no weight when it is the same
      axis.weight[i] = u - static_cast<float>(axis.first[i]);
    }
    return true;
  }
  for (int i = 0; i < inFours(count); ++i) {
    float u = place[i] * size;
    __glResolveLinearWrap(ctx, &u, &axis.first[i], &axis.second[i], size, texels, mode);
    axis.weight[i] = u - floorOf(u);
  }
  return false;
}

// The points, from bit 0 on, that read texels outside. They get others for now.
std::uint32_t keepInside(Axis& axis, int texels, bool both, int count) {
  std::uint32_t outside = 0;
  for (int i = 0; i < inFours(count); ++i)
    for (int* const index : {&axis.first[i], both ? &axis.second[i] : &axis.first[i]}) {
      if (*index >= 0 && *index < texels) continue;
      *index = 0;
      if (i < count) outside |= 1u << i;
    }
  return outside;
}

struct Field {
  int shift, width;  // 0: the format lacks the channel
};

template <class Number, Field red, Field green, Field blue, Field alpha>
struct Layout {
  using Word = Number;
  static constexpr Field fields[] = {red, green, blue, alpha};
};

template <class Layout>
std::uint32_t load(const std::uint8_t* image, int texel) {
  typename Layout::Word word;
  std::memcpy(&word, image + std::ptrdiff_t{texel} * std::ptrdiff_t{sizeof word}, sizeof word);
  return word;
}

// `valueOf` makes a channel of the numbers that its texels have in it.
template <class Layout>
void putChannels(RowColors& __restrict colors, int i, auto valueOf) {
  const auto put = [&]<std::size_t c>(std::integral_constant<std::size_t, c>) {
    constexpr Field field = Layout::fields[c];
    constexpr int most = (1 << field.width) - 1;
    const auto numberOf = [](std::uint32_t word) {
      return static_cast<float>(static_cast<int>(word >> field.shift) & most) * (1 / static_cast<float>(most));
    };
    if constexpr (field.width)
      colors.channel[c][i] = valueOf(numberOf);
    else
      colors.channel[c][i] = c == 3;
  };
  [&]<std::size_t... c>(std::index_sequence<c...>) { (put(std::integral_constant<std::size_t, c>()), ...); }
  (std::make_index_sequence<4>());
}

template <class Layout>
void nearestRow(const std::uint8_t* image, int width, const Axis& x, const Axis& y, int count,
                RowColors& __restrict colors) {
  for (int i = 0; i < inFours(count); ++i) {
    const std::uint32_t word = load<Layout>(image, y.first[i] * width + x.first[i]);
    putChannels<Layout>(colors, i, [&](auto numberOf) { return numberOf(word); });
  }
}

template <class Layout>
void linearRow(const std::uint8_t* image, int width, const Axis& x, const Axis& y, int count,
               RowColors& __restrict colors) {
  for (int i = 0; i < inFours(count); ++i) {
    const int upper = y.first[i] * width, lower = y.second[i] * width;
    const std::uint32_t a = load<Layout>(image, upper + x.first[i]), b = load<Layout>(image, upper + x.second[i]),
                        c = load<Layout>(image, lower + x.first[i]), d = load<Layout>(image, lower + x.second[i]);
    const float right = x.weight[i], left = 1 - right, down = y.weight[i], up = 1 - down;
    putChannels<Layout>(colors, i, [&](auto numberOf) {
      return left * up * numberOf(a) + right * up * numberOf(b) + left * down * numberOf(c) +
             right * down * numberOf(d);
    });
  }
}

using RowProc = void (*)(const std::uint8_t* image, int width, const Axis& x, const Axis& y, int count,
                         RowColors& __restrict colors);
struct RowProcs {
  RowProc nearest, linear;
};
template <class Word, Field red, Field green, Field blue, Field alpha>
constexpr RowProcs rows{nearestRow<Layout<Word, red, green, blue, alpha>>,
                        linearRow<Layout<Word, red, green, blue, alpha>>};

// None for formats that are rare or not made of one word.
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
               const float* t, int count, RowColors& colors) {
  if (!level.format || !level.image || level.border || level.fetch != level.format->fetch2D) return false;
  const RowProcs procs = rowProcsOf(level.format->id);
  if (!procs.nearest) return false;
  const TexParameters& p = texture->parameters;
  const auto find = linear ? findPair : findNearest;
  Axis x, y;
  std::uint32_t outside = 0;
  if (!find(ctx, s, level.innerWidthF, level.innerWidth, p.wrapS, count, x))
    outside = keepInside(x, level.innerWidth, linear, count);
  if (!find(ctx, t, level.innerHeightF, level.innerHeight, p.wrapT, count, y))
    outside |= keepInside(y, level.innerHeight, linear, count);
  (linear ? procs.linear : procs.nearest)(static_cast<const std::uint8_t*>(level.image), level.width, x, y, count,
                                          colors);
  for (; outside; outside &= outside - 1) {
    const int i = std::countr_zero(outside);
    float texel[4] = {0, 0, 0, 1};
    (linear ? texture->linear : texture->nearest)(ctx, texture, &level, s[i] * level.innerWidthF,
                                                  t[i] * level.innerHeightF, 0, texel);
    for (int c = 0; c < 4; ++c) colors.channel[c][i] = texel[c];
  }
  return true;
}
