#include "client/pixel/convolvers.h"

#include <algorithm>

#include "client/pixel/imaging_formats.h"

namespace {

// Index of the filter's centre: an image that keeps its size is filtered around each of its pixels.
int middle(GLenum border, int size) { return border == GL_REDUCE ? 0 : size / 2; }

// The pixels under a row of the filter, including those that the border mode adds outside of the image.
template <GLenum border>
class Neighbours {
 public:
  Neighbours(const ConvolutionFilterRecord* filter, const float* row, int width, bool outside)
      : row_(row), border_(filter->borderColor), width_(width), outside_(outside) {}
  const float* operator[](int x) const {
    if constexpr (border == GL_REPLICATE_BORDER) x = std::clamp(x, 0, width_ - 1);
    if constexpr (border == GL_CONSTANT_BORDER)
      if (outside_ || x < 0 || x >= width_) return border_;
    return row_ + std::ptrdiff_t{4} * x;
  }

 private:
  const float* row_;
  const float* border_;
  int width_;
  bool outside_;
};

// Adds weight * pixel for each tap of a filter row.
template <GLenum baseFormat, class Pixels>
void sumTaps(const float* weights, int taps, const Pixels& pixels, int x, float (&sum)[4]) {
  constexpr ImagingFormat format = *findImagingFormat(baseFormat);
  for (int j = 0; j < taps; ++j, weights += format.components) {
    const float* const pixel = pixels[x + j];
    for (int c = 0; c < 4; ++c)
      if (format.element[c] != UNCHANGED) sum[c] += weights[format.element[c]] * pixel[c];
  }
}

template <GLenum baseFormat, GLenum border, bool separable>
void convolve(ContextRecord*, int row, const ConvolutionFilterRecord* filter, int firstFilterRow, int lastFilterRow,
              int width, int height, const float* in, int accumulator, float** accumulators) {
  constexpr ImagingFormat format = *findImagingFormat(baseFormat);
  const int left = middle(border, filter->width), centre = middle(border, filter->height);
  const Neighbours<border> pixels(filter, in, width, row < 0 || row >= height);
  const float* const column = filter->filter + filter->width * format.components;
  const auto accumulatorOf = [&](int filterRow) { return accumulators[(accumulator + filterRow) % filter->height]; };

  for (int x = 0; separable && x < width; ++x) {
    float sum[4] = {};
    sumTaps<baseFormat>(filter->filter, filter->width, pixels, x - left, sum);
    for (int a = firstFilterRow; a <= lastFilterRow; ++a)
      for (int c = 0; c < 4; ++c)
        if (format.element[c] != UNCHANGED)
          accumulatorOf(a)[4 * x + c] += column[a * format.components + format.element[c]] * sum[c];
  }
  for (int a = firstFilterRow; !separable && a <= lastFilterRow; ++a) {
    const float* const weights = filter->filter + a * filter->width * format.components;
    float* const out = accumulatorOf(a);
    for (int x = 0; x < width; ++x) {
      float sum[4] = {};
      sumTaps<baseFormat>(weights, filter->width, pixels, x - left, sum);
      for (int c = 0; c < 4; ++c) out[4 * x + c] += sum[c];
    }
  }
  // Channels without weights are copied unchanged.
  if (centre < firstFilterRow || centre > lastFilterRow) return;
  float* const out = accumulatorOf(centre);
  for (int c = 0; c < 4; ++c)
    for (int x = 0; format.element[c] == UNCHANGED && x < width; ++x) out[4 * x + c] += in[4 * x + c];
}

}  // namespace

extern "C" {
#define CONVOLVER(format, border, name)                                                                                \
  void __glConvolveRows##name(ContextRecord* ctx, int row, const ConvolutionFilterRecord* filter, int first, int last, \
                              int width, int height, const float* in, int accumulator, float** accumulators) {         \
    convolve<format, border, false>(ctx, row, filter, first, last, width, height, in, accumulator, accumulators);      \
  }                                                                                                                    \
  void __glConvolveRowsSeparable##name(ContextRecord* ctx, int row, const ConvolutionFilterRecord* filter, int first,  \
                                       int last, int width, int height, const float* in, int accumulator,              \
                                       float** accumulators) {                                                         \
    convolve<format, border, true>(ctx, row, filter, first, last, width, height, in, accumulator, accumulators);       \
  }
CONVOLVERS(CONVOLVER)
#undef CONVOLVER
}
