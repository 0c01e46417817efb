// Texels of the compressed formats. A block holds 4 by 4 of them; blocks lie row after row, and those at the right and
// lower edges are whole ones.
#pragma once

#include "client/core/forward.h"

extern "C" {
// The texel in row y and column x of an image of this size.
void __glFetchCompressedRGB4(int x, int y, int width, int height, const void* image, float texel[4]);
void __glFetchCompressedRGBA_DXT3(int x, int y, int width, int height, const void* image, float texel[4]);
void __glFetchCompressedRGBA_DXT5(int x, int y, int width, int height, const void* image, float texel[4]);
void __glFetchCompressedLA_NOLT(int x, int y, int width, int height, const void* image, float texel[4]);

// A whole image, by its TexelFormatId; nothing for formats that are not compressed.
void __glGenericUncompressDXTCtoRGBA(int format, int width, int height, const void* image, float* texels);

// Turn a level into a plain one, for good.
int __glUncompress_DXT1(ContextRecord* ctx, TextureObject* texture, int level);
int __glUncompress_DXT5(ContextRecord* ctx, TextureObject* texture, int level);
}

// The four colours of 8 bytes, and which one a texel has.
struct ColorBlock {
  std::uint8_t colors[4][4];  // red, green, blue, alpha
  std::uint32_t codes;

  explicit ColorBlock(const void* block);
  const std::uint8_t* at(int x, int y) const { return colors[codes >> (2 * x + 8 * y) & 3]; }
};
