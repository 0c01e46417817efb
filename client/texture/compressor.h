// The driver's own compressor: images into blocks of 4 by 4 texels.
#pragma once

#include <array>

#include "client/context/texture/texture_object.h"

// Whose pixels they are: pixel-store modes apply to the application's, and pixel transfer to all but the driver's own.
enum class PixelSource { application, list, driver };

extern "C" {
// Stores an image in a compressed level, or in `destination` of the size that pixel transfer leaves of the image.
// Pixels that are compressed already are copied. `quality`: 0 where the program asked for compression; else how good it
// must be, and the caller judges the result with DXTCImageCompressedFine.
void __glTextureUnpackAndCompress(ContextRecord* ctx, TextureObject* texture, int level, int width, int height,
                                  int depth, GLint internalFormat, GLenum format, GLenum type, const void* pixels,
                                  void* destination, int quality, PixelSource source);

// 0: the image is not worth it, and nothing was written.
int DXTCCompressImage(DxtcCompressionStats* stats, const void* pixels, void* destination, int width, int height,
                      GLenum format, GLint internalFormat, int ignored, int analyse, int quality);
int DXTCImageCompressedFine(DxtcCompressionStats* stats, int quality);

// Keeps one bit of alpha in DXT1.
void __glCompressRGB4(const void* pixels, int width, int height, GLenum format, GLint internalFormat,
                      void* destination);
}

using BlockValues = std::array<int, 16>;  // row by row

// 8 bytes: two values, and for each texel the nearest of eight between them.
void DXTCCompressAlphaBlock(const BlockValues& values, std::uint8_t out[8]);

// What a block has in front of its colours.
enum class AlphaPart { none, explicitBits, interpolated };
AlphaPart alphaPartOf(GLint internalFormat);
void writeExplicitAlpha(const BlockValues& alphas, std::uint8_t out[8]);
