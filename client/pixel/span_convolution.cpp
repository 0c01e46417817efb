// Convolution as a span procedure. Each row of the image adds to several rows of the result, which are accumulated in
// as many buffers as the filter has rows; result row o has buffer -o modulo their number.
#include <algorithm>
#include <cstring>

#include "client/context/context.h"
#include "client/pixel/imaging_formats.h"
#include "client/pixel/span_procs.h"

namespace {

std::size_t rowBytes(int width) { return static_cast<std::size_t>(width) * 4 * sizeof(float); }

int modulo(int value, int size) { return (value % size + size) % size; }

void convolveFlat(ContextRecord* ctx, PixelSpanInfo* info, int width, const void* in, void* out) {
  auto* accumulator = static_cast<float*>(out);
  std::memset(out, 0, rowBytes(width));
  info->convolveRows(ctx, 0, info->convolutionFilter, 0, 0, width, 1, static_cast<const float*>(in), 0, &accumulator);
}

struct Convolution {
  ContextRecord* ctx;
  PixelSpanInfo* info;
  const void* in;
  int centre;         // filter rows above the centre
  int width, height;  // of the result

  // Rows outside of the image use the pixels of the row at its edge.
  void add(int row) const {
    const int filterRows = info->convolutionFilter->height;
    const int first = std::max(0, row + centre - height + 1), last = std::min(filterRows - 1, row + centre);
    if (first > last) return;
    info->convolveRows(ctx, row, info->convolutionFilter, first, last, width, info->height,
                       static_cast<const float*>(in), modulo(-(row + centre), filterRows), info->convolutionRowBuffers);
  }

  void run(void* out) const {
    const int row = info->convolutionRow, below = info->convolutionFilter->height - 1 - centre;
    const bool keepsSize = height == info->height;
    if (row < info->height) {
      for (int above = -centre; row == 0 && above < 0; ++above) add(above);
      add(row);
      for (int i = 1; keepsSize && row == info->height - 1 && i <= below; ++i) add(row + i);
    }
    if (row < below) return;
    float* const done = info->convolutionRowBuffers[modulo(below - row, info->convolutionFilter->height)];
    std::memcpy(out, done, rowBytes(width));
    std::memset(done, 0, rowBytes(width));
    info->rowWidth = width;
  }
};

}  // namespace

extern "C" {

// A filter without weights clears the channels to which it applies.
void __glSpanConvolutionZeroRGBA(ContextRecord*, PixelSpanInfo* info, const void* in, void* out) {
  const ImagingFormat* const format = findImagingFormat(info->emptyConvolutionFilter->format);
  const auto* from = static_cast<const float*>(in);
  auto* const to = static_cast<float*>(out);
  for (int i = 0; i < 4 * info->rowWidth; ++i) to[i] = format && format->element[i % 4] != UNCHANGED ? 0 : from[i];
}

void __glSpanConvolution1DReduceRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  info->rowWidth = std::max(0, info->rowWidth + ctx->pixel.convolution1DWidthChange);
  convolveFlat(ctx, info, info->rowWidth, in, out);
}
void __glSpanConvolution1DBorderRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  convolveFlat(ctx, info, info->rowWidth, in, out);
}

void __glSpanConvolution2DReduceRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  const int width = std::max(0, info->width + ctx->pixel.convolution2DWidthChange);
  const int height = std::max(0, info->height + ctx->pixel.convolution2DHeightChange);
  Convolution{ctx, info, in, 0, width, height}.run(out);
}
void __glSpanConvolution2DBorderRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  Convolution{ctx, info, in, info->convolutionFilter->height / 2, info->width, info->height}.run(out);
}
}
