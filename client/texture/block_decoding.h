// Decodes compressed formats. Blocks have 4 by 4 texels and are stored row by row; those at the right and lower edges
// of an image are complete, too.
#pragma once

#include "client/core/forward.h"

extern "C" {
// The texel in row y and column x of an image of this size.
void __glFetchCompressedRGB4(int x, int y, int width, int height, const void* image, float texel[4]);
void __glFetchCompressedRGBA_DXT3(int x, int y, int width, int height, const void* image, float texel[4]);
void __glFetchCompressedRGBA_DXT5(int x, int y, int width, int height, const void* image, float texel[4]);
void __glFetchCompressedLA_NOLT(int x, int y, int width, int height, const void* image, float texel[4]);

// Decodes a complete image. `format`: a TexelFormatId; no effect if it is not compressed.
void __glGenericUncompressDXTCtoRGBA(int format, int width, int height, const void* image, float* texels);
}

// Colour part of a block: a palette of four colours, and the index of each texel.
struct ColorBlock {
  std::uint8_t colors[4][4];  // red, green, blue, alpha
  std::uint32_t codes;

  explicit ColorBlock(const void* block);
  const std::uint8_t* at(int x, int y) const { return colors[codes >> (2 * x + 8 * y) & 3]; }
};
