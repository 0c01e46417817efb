// Converts pixels that the chip has copied to a surface of its own layout, and stores them in the application's memory.
#pragma once

#include "client/core/forward.h"

// Additional value of the format fields: alpha in a surface of one component.
constexpr GLenum imageLoadAlpha = 2;

struct ImageLoadInfo {
  const std::uint8_t* srcData;
  GLenum srcFormat, srcType;
  std::int32_t srcPixelStride, srcRowStride;  // bytes
  std::int32_t srcX, srcY;
  std::uint8_t* dstData;
  GLenum dstFormat, dstType;
  std::int32_t dstPixelStride, dstRowStride;  // bytes
  std::int32_t dstRowLength;                  // pixels
  std::int32_t skipPixels, skipRows;
  bool swapBytes, lsbFirst;
  bool scaleBias;  // pixel transfer is not at its defaults
  std::int32_t width, height;
  bool flipRows;  // the last source row comes first
};

using ImageLoader = void (*)(ContextRecord* ctx, const ImageLoadInfo* info);

struct ImageLoaderEntry {
  GLenum srcFormat, srcType, dstFormat, dstType;
  bool scaleBias, lsbFirst, swapBytes;
  ImageLoader converter;
};

constexpr int imageLoaderCount = 120;

extern "C" {
extern const ImageLoaderEntry __glZOXImageLoaders[imageLoaderCount];
// Null: there is no such converter.
ImageLoader __glZOXFindImageLoader(ContextRecord* ctx, const ImageLoadInfo* info, const ImageLoaderEntry* entries,
                                   int count);
void __glZOXBuildScaleBiasTables(ContextRecord* ctx, std::uint8_t (*tables)[256], int components);
void __glZOXLoadImagePackModes(ContextRecord* ctx, ImageLoadInfo* info);
}
