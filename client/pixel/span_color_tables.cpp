// Colour tables and the colour matrix. All procedures take and return RGBA colours from 0 to 1, and clamp nothing.
#include "client/context/context.h"
#include "client/pixel/imaging_formats.h"
#include "client/pixel/span_procs.h"

namespace {

// The entry nearest to a value; NaN gives the first one.
int nearestEntry(float value, int last) {
  const float place = value * static_cast<float>(last) + 0.5f;
  return !(place > 0) ? 0 : place >= static_cast<float>(last) ? last : static_cast<int>(place);
}

void eachPixel(const PixelSpanInfo* info, const void* in, void* out, auto convert) {
  const auto* from = static_cast<const float*>(in);
  auto* to = static_cast<float*>(out);
  for (int i = 0; i < info->rowWidth; ++i, from += 4, to += 4) convert(from, to);
}

void scaleAndBiasPixels(const PixelSpanInfo* info, const void* in, void* out, const float (&scale)[4],
                        const float (&bias)[4]) {
  eachPixel(info, in, out, [&](const float* from, float* to) {
    for (int c = 0; c < 4; ++c) to[c] = from[c] * scale[c] + bias[c];
  });
}

void multiply(const float* matrix, const float* from, float* to) {
  for (int row = 0; row < 4; ++row)
    to[row] =
        matrix[row] * from[0] + matrix[4 + row] * from[1] + matrix[8 + row] * from[2] + matrix[12 + row] * from[3];
}

const float* colorMatrix(const ContextRecord* ctx) { return ctx->vertex.transform.color->matrix.m; }

}  // namespace

extern "C" {

void __glSpanLookupColorTable(ContextRecord*, const ColorTableRecord* table, PixelSpanInfo* info, const void* in,
                              void* out) {
  const ImagingFormat* const format = findImagingFormat(table->baseFormat);
  const int last = table->width - 1;
  eachPixel(info, in, out, [=](const float* from, float* to) {
    for (int c = 0; c < 4; ++c) {
      const int element = format ? format->element[c] : UNCHANGED;
      to[c] = element == UNCHANGED ? from[c] : table->table[nearestEntry(from[c], last) * format->components + element];
    }
  });
}

void __glSpanColorTableRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  __glSpanLookupColorTable(ctx, &ctx->pixel.colorTable[0], info, in, out);
}
void __glSpanPostConvolutionColorTableRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  __glSpanLookupColorTable(ctx, &ctx->pixel.colorTable[1], info, in, out);
}
void __glSpanPostColorMatrixColorTableRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  __glSpanLookupColorTable(ctx, &ctx->pixel.colorTable[2], info, in, out);
}

void __glSpanPostConvScaleBiasRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  const PixelModeAttribs& modes = ctx->attribs.pixel;
  scaleAndBiasPixels(info, in, out, modes.postConvolutionScale, modes.postConvolutionBias);
}

void __glSpanColorMatrixNoScaleBiasRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  eachPixel(info, in, out, [matrix = colorMatrix(ctx)](const float* from, float* to) { multiply(matrix, from, to); });
}
void __glSpanColorMatrixOnlyScaleBiasRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  const PixelModeAttribs& modes = ctx->attribs.pixel;
  scaleAndBiasPixels(info, in, out, modes.postColorMatrixScale, modes.postColorMatrixBias);
}
void __glSpanColorMatrixGeneralRGBA(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out) {
  __glSpanColorMatrixNoScaleBiasRGBA(ctx, info, in, out);
  __glSpanColorMatrixOnlyScaleBiasRGBA(ctx, info, out, out);
}
}
