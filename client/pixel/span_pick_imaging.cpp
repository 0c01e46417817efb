// Selects the procedures of the imaging subset, in GL's order.
#include "client/context/context.h"
#include "client/pixel/convolvers.h"
#include "client/pixel/span_pick.h"
#include "client/pixel/span_procs.h"

namespace {

void add(PixelSpanInfo* info, SpanProc proc) {
  if (proc) info->spanProcs[info->spanProcCount++] = proc;
}

ConvolveRowsProc chooseConvolver(const ConvolutionFilterRecord& filter) {
  const bool separable = filter.target == GL_SEPARABLE_2D;
#define CONVOLVER(format, border, name)                           \
  if (filter.baseFormat == format && filter.borderMode == border) \
    return separable ? __glConvolveRowsSeparable##name : __glConvolveRows##name;
  CONVOLVERS(CONVOLVER)
#undef CONVOLVER
  return nullptr;
}

// Selects one of five procedures, which are in the order of SPAN_STATISTICS_PROCS.
SpanProc byBaseFormat(GLenum format, const SpanProc (&procs)[5]) {
  switch (format) {
    case GL_ALPHA:
      return procs[0];
    case GL_RGB:
      return procs[1];
    case GL_RGBA:
      return procs[2];
    case GL_LUMINANCE:
      return procs[3];
    case GL_LUMINANCE_ALPHA:
      return procs[4];
    default:
      return nullptr;
  }
}

#define PROC(name) name,
constexpr SpanProc histogram[] = {SPAN_STATISTICS_PROCS(PROC, Histogram)};
constexpr SpanProc histogramSink[] = {SPAN_STATISTICS_PROCS(PROC, HistogramSink)};
constexpr SpanProc minmax[] = {SPAN_STATISTICS_PROCS(PROC, Minmax)};
constexpr SpanProc minmaxSink[] = {SPAN_STATISTICS_PROCS(PROC, MinmaxSink)};
#undef PROC

// Number of rows that a filter with a border reads before it can write its first one.
int rowsAhead(int height) { return height - height / 2 - 1; }

// 3D images are not filtered.
const ConvolutionFilterRecord* chosenFilter(const ContextRecord* ctx, int dimensions) {
  return dimensions == 1 ? ctx->pixel.convolution1DFilter : dimensions == 2 ? ctx->pixel.convolution2DFilter : nullptr;
}
bool hasWeights(const ConvolutionFilterRecord* filter) { return filter->width && filter->height; }

// Adds the convolution. False: the filter has no weights, or there is no procedure for it.
bool pickFilter(PixelSpanInfo* info, const ConvolutionFilterRecord* filter) {
  if (!hasWeights(filter)) {
    info->emptyConvolutionFilter = filter;
    add(info, __glSpanConvolutionZeroRGBA);
    return false;
  }
  const ConvolveRowsProc convolver = chooseConvolver(*filter);
  if (!convolver) return false;
  const bool reduce = filter->borderMode == GL_REDUCE, flat = info->convolutionDimensions == 1;
  info->convolveRows = convolver;
  info->convolutionFilter = filter;
  info->convolutionStage = info->spanProcCount;
  info->convolutionSkipRows = flat ? 0 : reduce ? filter->height - 1 : rowsAhead(filter->height);
  info->convolutionExtraRows = flat || reduce ? 0 : rowsAhead(filter->height);
  add(info, flat ? (reduce ? __glSpanConvolution1DReduceRGBA : __glSpanConvolution1DBorderRGBA)
                 : (reduce ? __glSpanConvolution2DReduceRGBA : __glSpanConvolution2DBorderRGBA));
  return true;
}

}  // namespace

const ConvolutionFilterRecord* filterOf(const ContextRecord* ctx, const PixelSpanInfo* info) {
  const ConvolutionFilterRecord* filter = chosenFilter(ctx, info->convolutionDimensions);
  return filter && hasWeights(filter) ? filter : nullptr;
}

extern "C" {

void __glPickColorTableSpanProcs(ContextRecord* ctx, PixelSpanInfo* info) {
  if (ctx->pixel.imagingOperations & IMAGING_COLOR_TABLE) add(info, __glSpanColorTableRGBA);
}

void __glPickConvolutionSpanProcs(ContextRecord* ctx, PixelSpanInfo* info) {
  const std::uint32_t operations = ctx->pixel.imagingOperations;
  const int dimensions = info->convolutionDimensions;
  if (dimensions < 1 || dimensions > 3) return;
  const ConvolutionFilterRecord* filter = chosenFilter(ctx, dimensions);
  if (filter && pickFilter(info, filter) && (operations & IMAGING_POST_CONVOLUTION_SCALE_BIAS))
    add(info, __glSpanPostConvScaleBiasRGBA);
  if (operations & IMAGING_POST_CONVOLUTION_COLOR_TABLE) add(info, __glSpanPostConvolutionColorTableRGBA);
}

void __glPickColorMatrixSpanProcs(ContextRecord* ctx, PixelSpanInfo* info) {
  const std::uint32_t operations = ctx->pixel.imagingOperations;
  const bool matrix = operations & IMAGING_COLOR_MATRIX;
  const bool scaleBias = operations & IMAGING_POST_COLOR_MATRIX_SCALE_BIAS;
  if (matrix)
    add(info, scaleBias ? __glSpanColorMatrixGeneralRGBA : __glSpanColorMatrixNoScaleBiasRGBA);
  else if (scaleBias)
    add(info, __glSpanColorMatrixOnlyScaleBiasRGBA);
  if (operations & IMAGING_POST_COLOR_MATRIX_COLOR_TABLE) add(info, __glSpanPostColorMatrixColorTableRGBA);
}

int __glPickHistogramMinmaxSpanProcs(ContextRecord* ctx, PixelSpanInfo* info) {
  const PixelState& pixel = ctx->pixel;
  if (pixel.imagingOperations & IMAGING_HISTOGRAM) {
    add(info, byBaseFormat(pixel.histogram.baseFormat, pixel.histogram.sink ? histogramSink : histogram));
    if (pixel.histogram.sink) return 1;
  }
  if (!(pixel.imagingOperations & IMAGING_MINMAX)) return 0;
  add(info, byBaseFormat(pixel.minmax.baseFormat, pixel.minmax.sink ? minmaxSink : minmax));
  return pixel.minmax.sink;
}
}
