// Pixel formats of colour buffers.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "client/context/context.h"

inline constexpr std::int8_t __glDitherTable[16] = {0, 8, 2, 10, 12, 4, 14, 6, 3, 11, 1, 9, 15, 7, 13, 5};

inline int ditherValue(int x, int y) { return __glDitherTable[(x & 3) + 4 * (y & 3)]; }

// Dither offsets from -15/32 to 15/32, for values that are rounded to the nearest afterwards.
inline constexpr auto __glFloatDitherTable = [] {
  std::array<float, 16> table;
  for (std::size_t i = 0; i < table.size(); ++i) table[i] = (__glDitherTable[i] - 7.5f) / 16;
  return table;
}();

inline float ditherOffset(int x, int y) { return __glFloatDitherTable[(x & 3) + 4 * (y & 3)]; }

inline std::uint8_t* pixelAddress(ContextRecord* ctx, const ColorBufferRecord* record, int x, int y) {
  DrawBuf* surface = record->surface;
  if (surface->bytesPerPixel != 3) return static_cast<std::uint8_t*>(ctx->chip.colorAddress(ctx, surface, x, y));
  const std::size_t pitch = (std::size_t{surface->pitchPixels} * 3 + 3) & ~std::size_t{3};
  return surface->cpuAddress + (y - int(ctx->entry.originY)) * pitch + (x - int(ctx->entry.originX)) * 3;
}

inline std::uint32_t logicOp(GLenum op, std::uint32_t s, std::uint32_t p) {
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

inline std::uint32_t toChannel(float value) { return value > 0 ? std::uint32_t(std::min(value, 4294967040.0f)) : 0; }

// Packs the colour into a pixel; `add` is the rounding or dither offset.
inline std::uint32_t pack(const ColorBufferRecord* record, const float color[4], float add, bool withAlpha) {
  std::uint32_t word = 0;
  for (int c = 0; c < (withAlpha ? 4 : 3); ++c)
    word |= std::min(toChannel(color[c] + add), record->maximum[c]) << record->shift[c];
  return word;
}

inline void unpack(const ColorBufferRecord* record, std::uint32_t word, float color[4], bool withAlpha) {
  for (int c = 0; c < 4; ++c)
    color[c] = c < 3 || withAlpha ? float((word & record->mask[c]) >> record->shift[c]) : record->scale[c];
}

// Packs pixels that are replaced completely: no colour mask, no blending, no alpha. Rounds ties to even.
inline std::uint32_t packNearest(const ColorBufferRecord* record, const float color[4], float add) {
  std::uint32_t word = 0;
  for (int c = 0; c < 3; ++c)
    word |= std::min(toChannel(std::nearbyint(color[c] + add)), record->maximum[c]) << record->shift[c];
  return word;
}

// Formats that store a pixel in one word. `withAlpha`: alpha is stored, `dithers`: dithering has an effect.
template <class Word, bool withAlpha, bool dithers>
struct PackedFormat {
  static std::uint32_t load(const std::uint8_t* address) {
    Word word;
    std::memcpy(&word, address, sizeof word);
    return word;
  }
  static void put(const ColorBufferRecord*, std::uint8_t* address, std::uint32_t value) {
    const auto word = Word(value);
    std::memcpy(address, &word, sizeof word);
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
    put(record, address, (word & record->writeMask) | (old & record->keepMask));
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
  static void put(const ColorBufferRecord* record, std::uint8_t* address, std::uint32_t word) {
    address[0] = std::uint8_t(word >> record->shift[BLUE]);
    address[1] = std::uint8_t(word >> record->shift[GREEN]);
    address[2] = std::uint8_t(word >> record->shift[RED]);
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
    put(record, address, (word & record->writeMask) | (old & record->keepMask));
  }
};

// Wide formats store blue, green, red, alpha. The colour mask applies to whole channels.
inline constexpr int wideOrder[4] = {BLUE, GREEN, RED, ALPHA};

inline float halfToFloat(std::uint16_t half) {
  if (!half) return 0;
  return std::bit_cast<float>((half & 0x8000u) << 16 | ((half >> 10 & 31u) + 112) << 23 | (half & 0x3FFu) << 13);
}

inline std::uint16_t floatToHalf(float value) {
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
    const std::uint32_t written = state.colorMaskBits();
    for (int i = 0; i < 4; ++i) {
      const int c = wideOrder[i];
      if (!(written >> c & 1)) continue;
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
