// The size that an image has behind pixel transfer: a filter without a border takes its edges away. Memory for such an
// image has this size, and so have its rows.
#pragma once

#include <algorithm>

#include "client/context/context.h"
#include "client/context/texture/texel_format.h"

// Depths, stencils, bump offsets and compressed blocks are no colours, and volumes go through no filter.
constexpr bool isConvolved(int dimension, GLenum format) {
  return dimension > 0 && dimension < 3 && !isCompressedFormat(format) && format != GL_DEPTH_COMPONENT &&
         format != GL_STENCIL_INDEX && format != GL_DUDV_ZOX;
}

// What is negative is the caller's mistake, and stays.
template <class Size>
void shrinkByConvolution(const ContextRecord* ctx, int dimension, GLenum format, Size& size) {
  if (!isConvolved(dimension, format)) return;
  const PixelState& pixel = ctx->pixel;
  const auto shrink = [](auto& length, std::int32_t change) {
    if (length > 0) length = std::max(0, length + change);
  };
  shrink(size.width, dimension == 1 ? pixel.convolution1DWidthChange : pixel.convolution2DWidthChange);
  if (dimension == 2) shrink(size.height, pixel.convolution2DHeightChange);
}
