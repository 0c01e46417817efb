#include "client/texture/block_decoding.h"

#include <cstring>

#include "client/context/texture/texture_levels.h"

namespace {

const std::uint8_t* blockOf(const void* image, int x, int y, int width, int bytes) {
  const std::ptrdiff_t perRow = (width + 3) / 4;
  return static_cast<const std::uint8_t*>(image) + (y / 4 * perRow + x / 4) * bytes;
}

// The two end colours of a block, and a texel's index into its palette.
struct ColorCode {
  std::uint16_t first, second;
  std::uint32_t code;
};

ColorCode codeOf(const std::uint8_t* block, int x, int y) {
  ColorCode color;
  std::memcpy(&color.first, block, 2);
  std::memcpy(&color.second, block + 2, 2);
  color.code = block[4 + y] >> (2 * x) & 3;
  return color;
}

void expand565(std::uint32_t word, std::uint8_t out[3]) {
  const std::uint32_t red = word >> 11, green = word >> 5 & 63, blue = word & 31;
  out[0] = static_cast<std::uint8_t>(red << 3 | red >> 2);
  out[1] = static_cast<std::uint8_t>(green << 2 | green >> 4);
  out[2] = static_cast<std::uint8_t>(blue << 3 | blue >> 2);
}

// `ends`: both colours, expanded to 8 bits. If the first is not greater than the second, code 3 is transparent black.
void __glDecodeDXTColorTexelUbyte(const std::uint8_t ends[6], std::uint16_t first, std::uint16_t second,
                                  std::uint32_t code, std::uint8_t out[4]) {
  static constexpr int parts[2][4][2] = {{{1, 0}, {0, 1}, {1, 1}, {0, 0}}, {{1, 0}, {0, 1}, {2, 1}, {1, 2}}};
  const auto& [a, b] = parts[first > second][code];
  const int all = a + b;
  for (int i = 0; i < 3; i++) out[i] = static_cast<std::uint8_t>(all ? (a * ends[i] + b * ends[3 + i]) / all : 0);
  out[3] = all ? 255 : 0;
}

void toFloats(const std::uint8_t* bytes, int count, float* out) {
  for (int i = 0; i < count; i++) out[i] = static_cast<float>(bytes[i]) * (1 / 255.0f);
}

void __glDecodeDXTColorTexelFloat(const ColorCode& color, bool alwaysFour, float out[4]) {
  std::uint8_t ends[6], texel[4];
  expand565(color.first, ends);
  expand565(color.second, ends + 3);
  __glDecodeDXTColorTexelUbyte(ends, alwaysFour ? 1 : color.first, alwaysFour ? 0 : color.second, color.code, texel);
  toFloats(texel, 4, out);
}

std::uint8_t __glDecodeDXTAlphaValue(int first, int second, int code) {
  if (code < 2) return static_cast<std::uint8_t>(code ? second : first);
  if (first > second) return static_cast<std::uint8_t>(((8 - code) * first + (code - 1) * second) / 7);
  if (code >= 6) return code == 6 ? 0 : 255;
  return static_cast<std::uint8_t>(((6 - code) * first + (code - 1) * second) / 5);
}

// One of the eight values that are derived from the first two bytes of a block.
std::uint8_t interpolatedValue(const std::uint8_t* block, int x, int y) {
  const int texel = x + 4 * y;
  std::uint32_t half;  // 8 codes of 3 bits use 3 bytes
  std::memcpy(&half, block + (texel < 8 ? 2 : 4), sizeof half);
  return __glDecodeDXTAlphaValue(block[0], block[1], half >> (texel < 8 ? 3 * texel : 3 * texel - 16) & 7);
}

using Fetch = void (*)(int x, int y, int width, int height, const void* image, float texel[4]);

Fetch fetchOf(int format) {
  switch (format) {
    case TEXEL_DXT1:
      return __glFetchCompressedRGB4;
    case TEXEL_DXT3:
      return __glFetchCompressedRGBA_DXT3;
    case TEXEL_DXT5:
      return __glFetchCompressedRGBA_DXT5;
    case TEXEL_NOLT:
      return __glFetchCompressedLA_NOLT;
    default:
      return nullptr;
  }
}

}  // namespace

ColorBlock::ColorBlock(const void* block) {
  const auto* bytes = static_cast<const std::uint8_t*>(block);
  const ColorCode color = codeOf(bytes, 0, 0);
  std::uint8_t ends[6];
  expand565(color.first, ends);
  expand565(color.second, ends + 3);
  for (std::uint32_t i = 0; i < 4; i++) __glDecodeDXTColorTexelUbyte(ends, color.first, color.second, i, colors[i]);
  std::memcpy(&codes, bytes + 4, sizeof codes);
}

extern "C" {

void __glFetchCompressedRGB4(int x, int y, int width, int, const void* image, float texel[4]) {
  __glDecodeDXTColorTexelFloat(codeOf(blockOf(image, x, y, width, 8), x % 4, y % 4), false, texel);
}

void __glFetchCompressedRGBA_DXT3(int x, int y, int width, int, const void* image, float texel[4]) {
  const std::uint8_t* block = blockOf(image, x, y, width, 16);
  __glDecodeDXTColorTexelFloat(codeOf(block + 8, x % 4, y % 4), true, texel);
  const auto alpha = static_cast<std::uint8_t>((block[2 * (y % 4) + x % 4 / 2] >> (x % 2 * 4) & 15) * 17);
  toFloats(&alpha, 1, texel + 3);
}

void __glFetchCompressedRGBA_DXT5(int x, int y, int width, int, const void* image, float texel[4]) {
  const std::uint8_t* block = blockOf(image, x, y, width, 16);
  __glDecodeDXTColorTexelFloat(codeOf(block + 8, x % 4, y % 4), true, texel);
  const std::uint8_t alpha = interpolatedValue(block, x % 4, y % 4);
  toFloats(&alpha, 1, texel + 3);
}

void __glFetchCompressedLA_NOLT(int x, int y, int width, int, const void* image, float texel[4]) {
  const std::uint8_t* block = blockOf(image, x, y, width, 16);
  const std::uint8_t luminance = interpolatedValue(block + 8, x % 4, y % 4);
  const std::uint8_t bytes[] = {luminance, luminance, luminance, interpolatedValue(block, x % 4, y % 4)};
  toFloats(bytes, 4, texel);
}

void __glGenericUncompressDXTCtoRGBA(int format, int width, int height, const void* image, float* texels) {
  const Fetch fetch = fetchOf(format);
  if (!fetch) return;
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++, texels += 4) fetch(x, y, width, height, image, texels);
}

}  // extern "C"
