// Colour buffers in software: one pixel at a time, in every format that a drawable can have.
#include "client/swrast/color_buffer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/entry/locks.h"
#include "client/swrast/raster_procs.h"

namespace {

constexpr std::int8_t __glDitherTable[16] = {0, 8, 2, 10, 12, 4, 14, 6, 3, 11, 1, 9, 15, 7, 13, 5};

int ditherValue(int x, int y) { return __glDitherTable[(x & 3) + 4 * (y & 3)]; }

std::uint8_t* pixelAddress(ContextRecord* ctx, const ColorBufferRecord* record, int x, int y) {
  DrawBuf* surface = record->surface;
  if (surface->bytesPerPixel != 3) return static_cast<std::uint8_t*>(ctx->chip.colorAddress(ctx, surface, x, y));
  const std::size_t pitch = (std::size_t{surface->pitchPixels} * 3 + 3) & ~std::size_t{3};
  return surface->cpuAddress + (y - int(ctx->entry.originY)) * pitch + (x - int(ctx->entry.originX)) * 3;
}

bool isForeign(ContextRecord* ctx, int x, int y) {
  return ctx->procs.raster[RASTER_SHARED_BUFFERS] && !__glTestOwnership(ctx, x, y);
}

std::uint32_t logicOp(GLenum op, std::uint32_t s, std::uint32_t p) {
  switch (op) {
    case GL_CLEAR:
      return 0;
    case GL_AND:
      return s & p;
    case GL_AND_REVERSE:
      return s & ~p;
    case GL_AND_INVERTED:
      return ~s & p;
    case GL_NOOP:
      return p;
    case GL_XOR:
      return s ^ p;
    case GL_OR:
      return s | p;
    case GL_NOR:
      return ~(s | p);
    case GL_EQUIV:
      return ~(s ^ p);
    case GL_INVERT:
      return ~p;
    case GL_OR_REVERSE:
      return s | ~p;
    case GL_COPY_INVERTED:
      return ~s;
    case GL_OR_INVERTED:
      return ~s | p;
    case GL_NAND:
      return ~(s & p);
    case GL_SET:
      return ~0u;
    default:  // GL_COPY
      return s;
  }
}

std::uint32_t toChannel(float value) { return value > 0 ? std::uint32_t(std::min(value, 4294967040.0f)) : 0; }

// The colour's channels in their places; `add` rounds or dithers.
std::uint32_t pack(const ColorBufferRecord* record, const float color[4], float add, bool withAlpha) {
  std::uint32_t word = 0;
  for (int c = 0; c < (withAlpha ? 4 : 3); ++c)
    word |= std::min(toChannel(color[c] + add), record->maximum[c]) << record->shift[c];
  return word;
}

void unpack(const ColorBufferRecord* record, std::uint32_t word, float color[4], bool withAlpha) {
  for (int c = 0; c < 4; ++c)
    color[c] = c < 3 || withAlpha ? float((word & record->mask[c]) >> record->shift[c]) : record->scale[c];
}

// Formats of one word: how it lies in memory, whether alpha is kept, whether dithering shows.
template <class Word, bool withAlpha, bool dithers>
struct PackedFormat {
  static std::uint32_t load(const std::uint8_t* address) {
    Word word;
    std::memcpy(&word, address, sizeof word);
    return word;
  }
  static void fetch(const ColorBufferRecord* record, const std::uint8_t* address, float color[4]) {
    unpack(record, load(address), color, withAlpha);
  }
  static void store(ContextRecord* ctx, const ColorBufferRecord* record, std::uint8_t* address, const float color[4],
                    int x, int y) {
    const bool dither = dithers && ctx->procs.raster[RASTER_DITHER];
    const std::uint32_t old = load(address);
    std::uint32_t word = pack(record, color, dither ? float(2 * ditherValue(x, y) + 1) / 32 : 0.5f, withAlpha);
    if (ctx->procs.raster[RASTER_LOGIC_OP]) word = logicOp(ctx->attribs.colorBuffer.logicOp, word, old);
    const auto result = Word((word & record->writeMask) | (old & record->keepMask));
    std::memcpy(address, &result, sizeof result);
  }
};

using Format8 = PackedFormat<std::uint8_t, false, true>;
using Format16 = PackedFormat<std::uint16_t, false, true>;
using Format32 = PackedFormat<std::uint32_t, true, false>;
using Format32NoAlpha = PackedFormat<std::uint32_t, false, false>;

struct Format24 {
  static std::uint32_t load(const std::uint8_t* address, const ColorBufferRecord* record) {
    return std::uint32_t{address[0]} << record->shift[BLUE] | std::uint32_t{address[1]} << record->shift[GREEN] |
           std::uint32_t{address[2]} << record->shift[RED];
  }
  static void fetch(const ColorBufferRecord* record, const std::uint8_t* address, float color[4]) {
    unpack(record, load(address, record), color, false);
  }
  static void store(ContextRecord* ctx, const ColorBufferRecord* record, std::uint8_t* address, const float color[4],
                    int x, int y) {
    const std::uint32_t old = load(address, record);
    const float add = ctx->procs.raster[RASTER_DITHER] ? float(2 * ditherValue(x, y) + 1) / 32 : 0.5f;
    std::uint32_t word = pack(record, color, add, false);
    if (ctx->procs.raster[RASTER_LOGIC_OP]) word = logicOp(ctx->attribs.colorBuffer.logicOp, word, old);
    word = (word & record->writeMask) | (old & record->keepMask);
    address[0] = std::uint8_t(word >> record->shift[BLUE]);
    address[1] = std::uint8_t(word >> record->shift[GREEN]);
    address[2] = std::uint8_t(word >> record->shift[RED]);
  }
};

// Wide formats hold blue, green, red, alpha, each under its own bit of the colour mask.
constexpr int wideOrder[4] = {BLUE, GREEN, RED, ALPHA};

float halfToFloat(std::uint16_t half) {
  if (!half) return 0;
  return std::bit_cast<float>((half & 0x8000u) << 16 | ((half >> 10 & 31u) + 112) << 23 | (half & 0x3FFu) << 13);
}

std::uint16_t floatToHalf(float value) {
  const auto f = std::bit_cast<std::uint32_t>(value);
  const std::uint32_t exponent = f >> 23 & 255;
  if (exponent <= 111) return 0;
  const std::uint32_t sign = f >> 16 & 0x8000;
  return std::uint16_t(sign | (exponent > 142 ? 0x7FFF : (exponent - 112) << 10 | (f & 0x7FFFFF) >> 13));
}

template <class Channel>
struct WideFormat {
  static void fetch(const ColorBufferRecord* record, const std::uint8_t* address, float color[4]) {
    Channel channels[4];
    std::memcpy(channels, address, sizeof channels);
    for (int i = 0; i < 4; ++i) {
      if constexpr (sizeof(Channel) == 4)
        color[wideOrder[i]] = channels[i];
      else
        color[wideOrder[i]] = record->isFloat ? halfToFloat(channels[i]) : float(channels[i]);
    }
  }
  static void store(ContextRecord* ctx, const ColorBufferRecord* record, std::uint8_t* address, const float color[4],
                    int, int) {
    Channel channels[4];
    std::memcpy(channels, address, sizeof channels);
    const ColorBufferAttribs& state = ctx->attribs.colorBuffer;
    for (int i = 0; i < 4; ++i) {
      const int c = wideOrder[i];
      if (!(state.colorMaskBits >> c & 1)) continue;
      if constexpr (sizeof(Channel) == 4) {
        channels[i] = color[c];
      } else if (record->isFloat) {
        channels[i] = floatToHalf(color[c]);
      } else {
        const std::uint32_t value = std::min(toChannel(color[c] + 0.5f), 0xFFFFu);
        channels[i] = Channel(ctx->procs.raster[RASTER_LOGIC_OP] ? logicOp(state.logicOp, value, channels[i]) : value);
      }
    }
    std::memcpy(address, channels, sizeof channels);
  }
};
using Format64 = WideFormat<std::uint16_t>;
using Format128 = WideFormat<float>;

template <class Format>
void fetchColor(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, float color[4]) {
  if (!record->surface || isForeign(ctx, x, y))
    std::fill_n(color, 4, 0.0f);
  else
    Format::fetch(record, pixelAddress(ctx, record, x, y), color);
}

// The other samples of a multisampled pixel take the same value.
void replicate(ContextRecord* ctx, DrawBuf* surface, int x, int y, void* pixel) {
  GLDrawable* drawable = ctx->entry.draw;
  if (surface->multisampled && drawable->multisampled() && ctx->chip.replicateColorSample)
    ctx->chip.replicateColorSample(drawable, surface, x - int(ctx->entry.originX), y - int(ctx->entry.originY), pixel);
}

template <class Format>
void storeColor(ContextRecord* ctx, FragmentRecord* fragment) {
  const int x = fragment->x, y = fragment->y;
  if (isForeign(ctx, x, y)) return;
  for (int i = 0; i < drawBufferSlots; ++i) {
    auto* record = ctx->procs.drawBufferRecord[i];
    if (!record || !record->surface) continue;
    std::uint8_t* address = pixelAddress(ctx, record, x, y);
    const float* color = fragment->outputColour[i];
    float blended[4];
    if (ctx->procs.raster[RASTER_BLEND]) {
      ctx->procs.blendFragment(ctx, record, fragment, color, blended);
      color = blended;
    }
    Format::store(ctx, record, address, color, x, y);
    if (record->surface->bytesPerPixel == 4) replicate(ctx, record->surface, x, y, address);
  }
}

struct FormatProcs {
  StoreProc store;
  void (*fetch)(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, float color[4]);
};

template <class Format>
constexpr FormatProcs procsOf() {
  return {storeColor<Format>, fetchColor<Format>};
}

// Null for sizes that no buffer has.
FormatProcs formatProcs(const ColorBufferRecord* record, int bitsPerPixel) {
  switch (bitsPerPixel) {
    case 8:
      return procsOf<Format8>();
    case 16:
      return procsOf<Format16>();
    case 24:
      return procsOf<Format24>();
    case 32:
      return record->mask[ALPHA] ? procsOf<Format32>() : procsOf<Format32NoAlpha>();
    case 64:
      return procsOf<Format64>();
    case 128:
      return record->isFloat ? procsOf<Format128>() : FormatProcs{};
    default:
      return {};
  }
}

std::uint32_t allChannels(const ColorBufferRecord* record) {
  return record->mask[0] | record->mask[1] | record->mask[2] | record->mask[3];
}

void pickMasks(ContextRecord* ctx, ColorBufferRecord* record) {
  const ColorBufferAttribs& state = ctx->attribs.colorBuffer;
  if (ctx->misc.visual.colorIndexMode > 0) {
    record->writeMask = state.indexMask;
    record->keepMask = ~state.indexMask;
    return;
  }
  record->writeMask = 0;
  if (state.drawnBufferMask)
    for (int c = 0; c < 4; ++c)
      if (state.colorMaskBits >> c & 1) record->writeMask |= record->mask[c];
  record->keepMask = allChannels(record) & ~record->writeMask;
}

void __glPickColorProcs(ContextRecord* ctx, ColorBufferRecord* record) {
  pickMasks(ctx, record);
  if (record->surface)
    if (const FormatProcs procs = formatProcs(record, int(record->surface->bytesPerPixel) * 8); procs.store)
      record->storeFragment = procs.store;
  pickColorClear(ctx, record);
}

void __glReadSpan(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, float (*colors)[4], int count) {
  for (int i = 0; i < count; ++i) record->fetch(ctx, record, x + i, y, colors[i]);
}

template <bool stippled>
std::uint8_t storeSpan(ContextRecord* ctx) {
  const SpanRecord& span = ctx->soft.span;
  FragmentRecord fragment;
  fragment.y = span.y;
  for (int i = 0; i < span.length; ++i) {
    if (stippled && !(span.maskWords[i / 32] >> (31 - i % 32) & 1)) continue;
    fragment.x = span.x + i;
    for (int b = 0; b < drawBufferSlots; ++b)
      if (ctx->procs.drawBufferRecord[b]) std::copy_n(span.drawColorArrays[b][i], 4, fragment.outputColour[b]);
    __glDoStore(ctx, &fragment);
  }
  return 0;
}

}  // namespace

extern "C" {

void __glInitRGB(ContextRecord* ctx, int redBits, int greenBits, int blueBits, int alphaBits, int bitsPerPixel,
                 std::uint32_t redMask, std::uint32_t greenMask, std::uint32_t blueMask, std::uint32_t alphaMask,
                 int isFloat, ColorBufferRecord* record) {
  *record = {};
  __glInitBuffer(record, ctx);
  record->isFloat = isFloat;
  record->bitsPerPixel = bitsPerPixel;
  const int bits[4] = {redBits, greenBits, blueBits, alphaBits};
  const std::uint32_t masks[4] = {redMask, greenMask, blueMask, alphaMask};
  for (int c = 0; c < 4; ++c) {
    record->bits[c] = bits[c];
    record->scale[c] = 1;
    if (!isFloat) {
      record->mask[c] = masks[c];
      record->shift[c] = masks[c] ? std::countr_zero(masks[c]) : 0;
      record->maximum[c] = masks[c] >> record->shift[c];
      record->scale[c] = masks[c] ? float(record->maximum[c]) : 255;
    }
    record->inverseScale[c] = 1 / record->scale[c];
  }
  record->writeMask = allChannels(record);
  const FormatProcs procs = formatProcs(record, bitsPerPixel);
  record->storeFragment = procs.store;
  record->fetch = record->fetchForBlend = procs.fetch;
  record->readSpan = __glReadSpan;
  record->pick = __glPickColorProcs;
  record->storeSpan = storeSpan<false>;
  record->storeStippledSpan = storeSpan<true>;
  record->clear = __glClearColorBuffers;
  record->clearRectangle = __glClearColorRect;
}

}  // extern "C"
