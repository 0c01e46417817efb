#include "client/texture/average_colors.h"

#include <algorithm>
#include <cstring>

namespace {

using Sums = std::uint32_t[4];  // red, green, blue, alpha

void store(TextureLevel* level, const Sums& totals, int shift) {
  for (int i = 0; i < 4; i++) level->averageColor[i] = static_cast<std::uint8_t>(totals[i] >> shift);
  level->averageColorValid = true;
}

// Adds what one texel has to the sums.
using Add = void (*)(const std::uint8_t* texel, Sums& sums);

template <Add add, int bytes>
void averageTexels(TextureLevel* level, int opaque = -1) {
  const auto* texel = static_cast<const std::uint8_t*>(level->image);
  Sums totals = {};
  for (int y = 0; y < level->innerHeight; y++) {
    Sums row = {};
    for (int x = 0; x < level->innerWidth; x++, texel += bytes) add(texel, row);
    for (int i = 0; i < 4; i++) totals[i] += row[i] >> level->widthLog2;
  }
  store(level, totals, level->heightLog2);
  if (opaque >= 0) level->averageColor[3] = static_cast<std::uint8_t>(opaque);
}

// Bytes of the texel, by their places; -1: none.
template <int red, int green, int blue, int alpha>
void addBytes(const std::uint8_t* texel, Sums& sums) {
  constexpr int places[] = {red, green, blue, alpha};
  for (int i = 0; i < 4; i++)
    if (places[i] >= 0) sums[i] += texel[places[i]];
}

std::uint32_t word(const std::uint8_t* bytes) { return bytes[0] | std::uint32_t{bytes[1]} << 8; }

void add565(const std::uint8_t* texel, Sums& sums) {
  const std::uint32_t v = word(texel);
  sums[0] += v >> 11;
  sums[1] += v >> 5 & 63;
  sums[2] += v & 31;
}
void add4444(const std::uint8_t* texel, Sums& sums) {
  const std::uint32_t v = word(texel);
  sums[0] += v >> 8 & 15;
  sums[1] += v >> 4 & 15;
  sums[2] += v & 15;
  sums[3] += v >> 12;
}
void add1555(const std::uint8_t* texel, Sums& sums) {
  const std::uint32_t v = word(texel);
  sums[0] += v >> 10 & 31;
  sums[1] += v >> 5 & 31;
  sums[2] += v & 31;
  sums[3] += v >> 15;
}

void addNoAlpha(const std::uint8_t*, Sums&) {}

// A block stands for its two colours.
template <int bytes, Add addAlpha>
void averageBlocks(TextureLevel* level, int alphaShift) {
  const auto* block = static_cast<const std::uint8_t*>(level->image);
  const int across = std::max(level->innerWidth / 4, 1), down = std::max(level->innerHeight / 4, 1);
  const int rowShift = level->widthLog2 < 2 ? 1 : level->widthLog2 - 1;
  Sums totals = {};
  for (int y = 0; y < down; y++) {
    Sums row = {};
    for (int x = 0; x < across; x++, block += bytes) {
      add565(block + bytes - 8, row);
      add565(block + bytes - 6, row);
      addAlpha(block, row);
    }
    for (int i = 0; i < 4; i++) totals[i] += row[i] >> (rowShift + (i == 3 ? alphaShift : 0));
  }
  store(level, totals, std::max(level->heightLog2 - 2, 0));
  if (addAlpha == addNoAlpha) level->averageColor[3] = 255;
}

void addExplicitAlpha(const std::uint8_t* block, Sums& sums) {
  for (int i = 0; i < 8; i++) sums[3] += (block[i] & 15) + (block[i] >> 4);
}
void addTwoAlphas(const std::uint8_t* block, Sums& sums) { sums[3] += block[0] + block[1]; }

}  // namespace

extern "C" {

void __glAverageColorBGRA8(TextureLevel* level) { averageTexels<addBytes<2, 1, 0, 3>, 4>(level); }
void __glAverageColorRGBA8(TextureLevel* level) { averageTexels<addBytes<0, 1, 2, 3>, 4>(level); }
void __glAverageColorBGRX8(TextureLevel* level) { averageTexels<addBytes<2, 1, 0, -1>, 4>(level, 255); }
void __glAverageColorRGBX8(TextureLevel* level) { averageTexels<addBytes<0, 1, 2, -1>, 4>(level, 255); }
void __glAverageColorBGR8(TextureLevel* level) { averageTexels<addBytes<2, 1, 0, -1>, 3>(level, 255); }
void __glAverageColorRGB8(TextureLevel* level) { averageTexels<addBytes<0, 1, 2, -1>, 3>(level, 255); }
void __glAverageColor8(TextureLevel* level) { averageTexels<addBytes<0, -1, -1, -1>, 1>(level); }
void __glAverageColorLA8(TextureLevel* level) { averageTexels<addBytes<0, -1, -1, 1>, 2>(level); }
void __glAverageColorRGB565(TextureLevel* level) { averageTexels<add565, 2>(level, 255); }
void __glAverageColorARGB4444(TextureLevel* level) { averageTexels<add4444, 2>(level); }
void __glAverageColorARGB1555(TextureLevel* level) { averageTexels<add1555, 2>(level); }
void __glAverageColorRGB4(TextureLevel* level) { averageBlocks<8, addNoAlpha>(level, 0); }
void __glAverageColorDXT3(TextureLevel* level) { averageBlocks<16, addExplicitAlpha>(level, 3); }
void __glAverageColorDXT5(TextureLevel* level) { averageBlocks<16, addTwoAlphas>(level, 0); }
void __glAverageColorNOLT(TextureLevel* level) { __glAverageColorDXT5(level); }

}  // extern "C"
