#include "client/texture/average_colors.h"

#include <algorithm>

namespace {

constexpr std::uint8_t opaque = 255;

struct Sums {
  std::uint32_t channel[4] = {};  // red, green, blue, alpha
  void add(const Sums& row, int shift) {
    for (int i = 0; i < 4; i++) channel[i] += row.channel[i] >> shift;
  }
  void addColor565(std::uint32_t word) {
    channel[0] += word >> 11;
    channel[1] += word >> 5 & 63;
    channel[2] += word & 31;
  }
};

void store(TextureLevel* level, const Sums& total, int shift) {
  for (int i = 0; i < 4; i++) level->average.channel[i] = static_cast<std::uint8_t>(total.channel[i] >> shift);
  level->average.valid = true;
}

std::uint32_t wordAt(const std::uint8_t* bytes) { return bytes[0] | std::uint32_t{bytes[1]} << 8; }

template <int bytes>
void averageTexels(TextureLevel* level, auto add) {
  const auto* texel = static_cast<const std::uint8_t*>(level->image);
  Sums total;
  for (int y = 0; y < level->innerHeight; y++) {
    Sums row;
    for (int x = 0; x < level->innerWidth; x++, texel += bytes) add(texel, row);
    total.add(row, level->widthLog2);
  }
  store(level, total, level->heightLog2);
}

// Byte of each channel in a texel; -1: none.
template <int bytes, int red, int green = -1, int blue = -1, int alpha = -1>
void averageBytes(TextureLevel* level) {
  averageTexels<bytes>(level, [](const std::uint8_t* texel, Sums& row) {
    constexpr int places[] = {red, green, blue, alpha};
    for (int i = 0; i < 4; i++)
      if (places[i] >= 0) row.channel[i] += texel[places[i]];
  });
}

// A block counts with its two endpoint colours, which are in its last 8 bytes.
template <int bytes>
void averageBlocks(TextureLevel* level, int alphaShift, auto addAlpha) {
  const auto* block = static_cast<const std::uint8_t*>(level->image);
  const int columns = std::max(level->innerWidth / 4, 1), rows = std::max(level->innerHeight / 4, 1);
  const int shift = level->widthLog2 < 2 ? 1 : level->widthLog2 - 1;
  Sums total;
  for (int y = 0; y < rows; y++) {
    Sums row;
    for (int x = 0; x < columns; x++, block += bytes) {
      row.addColor565(wordAt(block + bytes - 8));
      row.addColor565(wordAt(block + bytes - 6));
      row.channel[3] += addAlpha(block);
    }
    row.channel[3] >>= alphaShift;
    total.add(row, shift);
  }
  store(level, total, std::max(level->heightLog2 - 2, 0));
}

}  // namespace

extern "C" {

void __glAverageColorBGRA8(TextureLevel* level) { averageBytes<4, 2, 1, 0, 3>(level); }
void __glAverageColorRGBA8(TextureLevel* level) { averageBytes<4, 0, 1, 2, 3>(level); }
void __glAverageColorBGRX8(TextureLevel* level) {
  averageBytes<4, 2, 1, 0>(level);
  level->average.channel[3] = opaque;
}
void __glAverageColorRGBX8(TextureLevel* level) {
  averageBytes<4, 0, 1, 2>(level);
  level->average.channel[3] = opaque;
}
void __glAverageColorBGR8(TextureLevel* level) {
  averageBytes<3, 2, 1, 0>(level);
  level->average.channel[3] = opaque;
}
void __glAverageColorRGB8(TextureLevel* level) {
  averageBytes<3, 0, 1, 2>(level);
  level->average.channel[3] = opaque;
}
void __glAverageColor8(TextureLevel* level) { averageBytes<1, 0>(level); }
void __glAverageColorLA8(TextureLevel* level) { averageBytes<2, 0, -1, -1, 1>(level); }

void __glAverageColorRGB565(TextureLevel* level) {
  averageTexels<2>(level, [](const std::uint8_t* texel, Sums& row) { row.addColor565(wordAt(texel)); });
  level->average.channel[3] = opaque;
}
void __glAverageColorARGB4444(TextureLevel* level) {
  averageTexels<2>(level, [](const std::uint8_t* texel, Sums& row) {
    const std::uint32_t word = wordAt(texel);
    for (int i = 0; i < 4; i++) row.channel[i] += word >> (i == 3 ? 12 : 8 - 4 * i) & 15;
  });
}
void __glAverageColorARGB1555(TextureLevel* level) {
  averageTexels<2>(level, [](const std::uint8_t* texel, Sums& row) {
    const std::uint32_t word = wordAt(texel);
    for (int i = 0; i < 3; i++) row.channel[i] += word >> (10 - 5 * i) & 31;
    row.channel[3] += word >> 15;
  });
}

void __glAverageColorRGB4(TextureLevel* level) {
  averageBlocks<8>(level, 0, [](const std::uint8_t*) { return 0u; });
  level->average.channel[3] = opaque;
}
void __glAverageColorDXT3(TextureLevel* level) {
  averageBlocks<16>(level, 3, [](const std::uint8_t* block) {
    std::uint32_t sum = 0;  // of 16 values
    for (int i = 0; i < 8; i++) sum += (block[i] & 15u) + (block[i] >> 4);
    return sum;
  });
}
void __glAverageColorDXT5(TextureLevel* level) {
  averageBlocks<16>(level, 0, [](const std::uint8_t* block) { return std::uint32_t{block[0]} + block[1]; });
}
void __glAverageColorNOLT(TextureLevel* level) { __glAverageColorDXT5(level); }

}  // extern "C"

AverageProc averageProcOf(TexelFormatId id) {
  switch (id) {
    case TEXEL_L8:
    case TEXEL_A8:
    case TEXEL_I8:
      return __glAverageColor8;
    case TEXEL_LA8:
      return __glAverageColorLA8;
    case TEXEL_RGB565:
      return __glAverageColorRGB565;
    case TEXEL_ARGB4444:
      return __glAverageColorARGB4444;
    case TEXEL_ARGB1555:
      return __glAverageColorARGB1555;
    case TEXEL_BGRA8:
      return __glAverageColorBGRA8;
    case TEXEL_BGRX8:
      return __glAverageColorBGRX8;
    case TEXEL_RGBA8:
      return __glAverageColorRGBA8;
    case TEXEL_RGBX8:
      return __glAverageColorRGBX8;
    case TEXEL_DXT1:
      return __glAverageColorRGB4;
    case TEXEL_DXT3:
      return __glAverageColorDXT3;
    case TEXEL_DXT5:
      return __glAverageColorDXT5;
    case TEXEL_NOLT:
      return __glAverageColorNOLT;
    default:
      return nullptr;
  }
}
