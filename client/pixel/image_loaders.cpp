#include "client/pixel/image_loaders.h"

#include <algorithm>
#include <cstring>

#include "client/context/context.h"
#include "client/context/pixel/pixel_span.h"

namespace {

template <class Element>
Element same(Element value) {
  return value;
}
std::uint32_t half(std::uint32_t value) { return value >> 1; }
std::uint32_t widen(std::uint32_t value) { return value * 65537; }
std::uint32_t halfOfWide(std::uint32_t value) { return widen(value) >> 1; }
float toFloat(std::uint32_t value) { return float(value) * 0x1.010102p-8f; }

// Calls `convert(source pixel, destination pixel)` for each pixel of the rectangle; both can be unaligned.
void eachPixel(const ImageLoadInfo* info, auto convert) {
  const std::ptrdiff_t rowStep = info->flipRows ? -info->srcRowStride : info->srcRowStride;
  const std::ptrdiff_t firstRow = info->flipRows ? info->height - 1 - info->srcY : info->srcY;
  const std::uint8_t* from = info->srcData + firstRow * info->srcRowStride + info->srcX * info->srcPixelStride;
  std::uint8_t* to = info->dstData + std::ptrdiff_t{info->skipRows} * info->dstRowStride +
                     std::ptrdiff_t{info->skipPixels} * info->dstPixelStride;
  for (int y = 0; y < info->height; ++y, from += rowStep, to += info->dstRowStride)
    for (int x = 0; x < info->width; ++x)
      convert(from + std::ptrdiff_t{x} * info->srcPixelStride, to + std::ptrdiff_t{x} * info->dstPixelStride);
}

// Integers are computed in 32 bits.
template <class Element>
using Wide = std::conditional_t<std::is_same_v<Element, float>, float, std::uint32_t>;

// `convert(c, out)` computes the elements of one pixel.
template <class Source, int sourceCount, class Element, int count>
void load(const ImageLoadInfo* info, auto convert) {
  eachPixel(info, [convert](const std::uint8_t* from, std::uint8_t* to) {
    Source source[sourceCount];
    std::memcpy(source, from, sizeof source);
    Wide<Source> c[4]{};
    std::copy_n(source, sourceCount, c);
    Wide<Element> out[count];
    convert(c, out);
    Element result[count];
    for (int i = 0; i < count; ++i) result[i] = Element(out[i]);
    std::memcpy(to, result, sizeof result);
  });
}

// The types as they are abbreviated in the converters' names.
constexpr GLenum UB = GL_UNSIGNED_BYTE, B = GL_BYTE, US = GL_UNSIGNED_SHORT, S = GL_SHORT, UI = GL_UNSIGNED_INT,
                 I = GL_INT, FLOAT = GL_FLOAT;

}  // namespace

extern "C" {

#define LOAD(name, source, sourceCount, element, count, ...)                                                    \
  void ImageLoad_##name##_invert(ContextRecord* ctx, const ImageLoadInfo* info) {                               \
    load<source, sourceCount, element, count>(info, [](const Wide<source>(&c)[4], Wide<element>(&out)[count]) { \
      [[maybe_unused]] const Wide<source> b = c[0], g = c[1], r = c[2], a = c[3];                               \
      const Wide<element> values[] = {__VA_ARGS__};                                                             \
      std::copy_n(values, count, out);                                                                          \
    });                                                                                                         \
  }
IMAGE_LOADERS(LOAD)
#undef LOAD

#define LOAD(name, count, ...)                                                                                         \
  void ImageLoad_##name##_invert_scalebias(ContextRecord* ctx, const ImageLoadInfo* info) {                            \
    std::uint8_t tables[4][256];                                                                                       \
    __glZOXBuildScaleBiasTables(ctx, tables, count);                                                                   \
    eachPixel(info, [&tables](const std::uint8_t* c, std::uint8_t* to) {                                               \
      [[maybe_unused]] const std::uint8_t *red = tables[0], *green = tables[1], *blue = tables[2], *alpha = tables[3]; \
      const std::uint8_t values[] = {__VA_ARGS__};                                                                     \
      std::copy_n(values, count, to);                                                                                  \
    });                                                                                                                \
  }
SCALED_LOADERS(LOAD)
#undef LOAD

void __glZOXBuildScaleBiasTables(ContextRecord* ctx, std::uint8_t (*tables)[256], int components) {
  const PixelModeAttribs& modes = ctx->attribs.pixel;
  for (int c = 0; c < components; ++c)
    for (int i = 0; i < 256; ++i) {
      const float value = float(i * double{modes.scale[c]} + modes.bias[c] * 255.0);
      tables[c][i] = value > 255 ? 255 : value > 0 ? std::uint8_t(value) : 0;
    }
}

void __glZOXLoadImagePackModes(ContextRecord* ctx, ImageLoadInfo* info) {
  const PixelStoreModes& pack = ctx->pixel.pack;
  const int elementSize = __glBytesPerElement(info->dstType);
  info->skipPixels = pack.skipPixels;
  info->skipRows = pack.skipRows;
  info->lsbFirst = pack.lsbFirst;
  info->swapBytes = pack.swapBytes && elementSize != 1;
  info->dstRowLength = pack.rowLength > 0 ? pack.rowLength : info->width;
  info->dstPixelStride = __glElementsPerGroup(info->dstFormat, info->dstType) * elementSize;
  info->dstRowStride =
      (info->dstRowLength * info->dstPixelStride + pack.alignment - 1) / pack.alignment * pack.alignment;
}

ImageLoader __glZOXFindImageLoader(ContextRecord*, const ImageLoadInfo* info, const ImageLoaderEntry* entries,
                                   int count) {
  const auto* end = entries + std::max(count, 0);
  const auto* found = std::find_if(entries, end, [info](const ImageLoaderEntry& entry) {
    return entry.dstType == info->dstType && entry.dstFormat == info->dstFormat && entry.srcType == info->srcType &&
           entry.srcFormat == info->srcFormat && entry.scaleBias == info->scaleBias &&
           entry.lsbFirst == info->lsbFirst && entry.swapBytes == info->swapBytes;
  });
  return found == end ? nullptr : found->converter;
}

#define BY(name) ImageLoad_##name##_invert
// Converters are named after source and destination; packed types have a code of their own in the name.
#define ROW(source, format, type) \
  { GL_BGRA, source, GL_##format, type, false, false, false, BY(BGRA_##source##_to_##format##_##type) }
#define PACKED(source, format, code, type) \
  { GL_BGRA, source, GL_##format, GL_UNSIGNED_##type, false, false, false, BY(BGRA_##source##_to_##format##_##code) }
#define SCALED(format) \
  { GL_BGRA, UB, GL_##format, UB, true, false, false, ImageLoad_BGRA_UB_to_##format##_UB_invert_scalebias }
#define WORDS(from, to, type) \
  { GL_##from, GL_UNSIGNED_SHORT_##type, GL_##to, GL_UNSIGNED_SHORT_##type, false, false, false, BY(RED_US_to_RED_US) }
#define SINGLE_ROW(from, to, source, type) \
  { from, source, to, type, false, false, false, BY(RED_##source##_to_RED_##type) }
#define SINGLE(from, to)                                                                      \
  SINGLE_ROW(from, to, UB, UB), SINGLE_ROW(from, to, UB, B), SINGLE_ROW(from, to, US, US),    \
      SINGLE_ROW(from, to, US, S), SINGLE_ROW(from, to, US, UI), SINGLE_ROW(from, to, US, I), \
      SINGLE_ROW(from, to, FLOAT, FLOAT)
#define DEPTH(type) \
  { GL_BGRA, UB, GL_DEPTH_COMPONENT, type, false, false, false, BY(DEPTH24_to_DEPTH_##type) }
#define STENCIL(type) \
  { GL_BLUE, UB, GL_STENCIL_INDEX, type, false, false, false, BY(STENCIL_to_STENCIL_##type) }

// The first matching row is used.
const ImageLoaderEntry __glZOXImageLoaders[imageLoaderCount] = {
    ROW(UB, RGBA, UB),
    ROW(UB, RGBA, B),
    ROW(UB, RGB, UB),
    ROW(UB, RGB, B),
    ROW(UB, BGR, B),
    ROW(US, RGB, US),
    ROW(US, RGBA, US),
    ROW(US, RGBA, S),
    ROW(US, RGB, S),
    ROW(US, RGB, UI),
    ROW(US, RGB, I),
    ROW(US, RGBA, UI),
    ROW(US, RGBA, I),
    PACKED(UB, RGB, 332, BYTE_3_3_2),
    PACKED(UB, RGB, 233R, BYTE_2_3_3_REV),
    {GL_RGB, GL_UNSIGNED_SHORT_5_6_5, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, false, false, false, BY(RGB_US565_to_RGB_565)},
    PACKED(UB, RGB, 565R, SHORT_5_6_5_REV),
    ROW(US, BGR, US),
    ROW(US, BGR, S),
    ROW(US, BGR, UI),
    ROW(US, BGR, I),
    PACKED(UB, BGR, 332, BYTE_3_3_2),
    PACKED(UB, BGR, 233R, BYTE_2_3_3_REV),
    PACKED(UB, BGR, 565, SHORT_5_6_5),
    PACKED(UB, BGR, 565R, SHORT_5_6_5_REV),
    ROW(UB, BGRA, UB),
    ROW(UB, BGR, UB),
    SCALED(RGBA),
    SCALED(RGB),
    SCALED(BGRA),
    SCALED(BGR),
    ROW(FLOAT, RGBA, FLOAT),
    ROW(FLOAT, RGB, FLOAT),
    ROW(FLOAT, BGR, FLOAT),
    ROW(FLOAT, BGRA, FLOAT),
    ROW(UB, RGBA, FLOAT),
    ROW(UB, RGB, FLOAT),
    ROW(UB, BGR, FLOAT),
    ROW(UB, BGRA, FLOAT),
    SINGLE(GL_RED, GL_RED),
    SINGLE(GL_GREEN, GL_GREEN),
    SINGLE(GL_BLUE, GL_BLUE),
    SINGLE(GL_DEPTH_COMPONENT, GL_DEPTH_COMPONENT),
    SINGLE(GL_ALPHA, GL_ALPHA),
    SINGLE(imageLoadAlpha, GL_ALPHA),
    WORDS(RGB, RGB, 5_6_5),
    WORDS(BGRA, RGBA, 4_4_4_4),
    WORDS(RGBA, RGBA, 4_4_4_4_REV),
    WORDS(RGBA, RGBA, 4_4_4_4),
    WORDS(BGRA, BGRA, 4_4_4_4),
    PACKED(UB, RGBA, 4444R, SHORT_4_4_4_4_REV),
    PACKED(US, RGBA, 1010102, INT_10_10_10_2),
    PACKED(US, RGBA, 2101010R, INT_2_10_10_10_REV),
    PACKED(UB, RGBA, 5551, SHORT_5_5_5_1),
    PACKED(UB, RGBA, 1555R, SHORT_1_5_5_5_REV),
    PACKED(UB, RGBA, 8888R, INT_8_8_8_8_REV),
    {GL_RGBA, UB, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8, false, false, false, BY(BGRA_UB_to_BGRA_UB)},
    ROW(UB, BGRA, B),
    ROW(US, BGRA, US),
    ROW(US, BGRA, S),
    ROW(US, BGRA, UI),
    ROW(US, BGRA, I),
    PACKED(UB, BGRA, 4444, SHORT_4_4_4_4),
    PACKED(UB, BGRA, 4444R, SHORT_4_4_4_4_REV),
    PACKED(UB, BGRA, 5551, SHORT_5_5_5_1),
    PACKED(UB, BGRA, 1555R, SHORT_1_5_5_5_REV),
    PACKED(UB, BGRA, 8888, INT_8_8_8_8),
    PACKED(UB, BGRA, 8888R, INT_8_8_8_8_REV),
    PACKED(US, BGRA, 1010102, INT_10_10_10_2),
    PACKED(US, BGRA, 2101010R, INT_2_10_10_10_REV),
    DEPTH(UB),
    DEPTH(B),
    DEPTH(US),
    DEPTH(S),
    DEPTH(UI),
    DEPTH(I),
    DEPTH(FLOAT),
    STENCIL(UB),
    STENCIL(B),
    STENCIL(US),
    STENCIL(S),
    STENCIL(UI),
    STENCIL(I),
    STENCIL(FLOAT),
};
}
