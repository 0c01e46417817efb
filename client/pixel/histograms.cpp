// glHistogram and glMinmax: what is counted of the pixels that pass.
#include "client/pixel/histograms.h"

#include <algorithm>
#include <bit>
#include <cfloat>

#include "client/dispatch/gl_routines.h"
#include "client/pixel/imaging_calls.h"

namespace {

// Intensity is not supported.
GLenum countedFormat(GLenum internalFormat) {
  const GLenum baseFormat = imagingBaseFormat(internalFormat);
  return baseFormat == GL_INTENSITY ? 0 : baseFormat;
}

int componentsOf(GLenum baseFormat) {
  const ImagingFormat* const format = findImagingFormat(baseFormat);
  return format ? format->components : 0;
}

void setSizes(HistogramRecord* record) {
  const auto bits = [record](std::initializer_list<GLenum> formats) {
    for (const GLenum format : formats)
      if (format == record->baseFormat) return 32;
    return 0;
  };
  record->redSize = record->greenSize = record->blueSize = bits({GL_RGB, GL_RGBA});
  record->alphaSize = bits({GL_ALPHA, GL_LUMINANCE_ALPHA, GL_RGBA});
  record->luminanceSize = bits({GL_LUMINANCE, GL_LUMINANCE_ALPHA});
}

void emptyHistogram(HistogramRecord* record) {
  record->width = 0;
  record->format = record->internalFormat = record->baseFormat = record->type = 0;
  setSizes(record);
}

template <class T>
void __glGetHistogramParameter(GLenum target, GLenum pname, T* params) {
  const ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || raised(target == GL_HISTOGRAM || target == GL_PROXY_HISTOGRAM ? GL_NO_ERROR : GL_INVALID_ENUM)) return;
  const HistogramRecord& record = target == GL_HISTOGRAM ? ctx->pixel.histogram : ctx->pixel.histogramProxy;
  const std::int32_t sizes[] = {record.redSize, record.greenSize, record.blueSize, record.alphaSize,
                                record.luminanceSize};
  if (pname == GL_HISTOGRAM_WIDTH) return answerInteger(params, static_cast<GLuint>(record.width));
  if (pname == GL_HISTOGRAM_FORMAT) return answerInteger(params, record.internalFormat);
  if (pname == GL_HISTOGRAM_SINK) return answerInteger(params, record.sink);
  if (pname < GL_HISTOGRAM_RED_SIZE || pname > GL_HISTOGRAM_LUMINANCE_SIZE) return __glSetError(GL_INVALID_ENUM);
  answerInteger(params, static_cast<GLuint>(sizes[pname - GL_HISTOGRAM_RED_SIZE]));
}

template <class T>
void __glGetMinmaxParameter(GLenum target, GLenum pname, T* params) {
  const ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || raised(target == GL_MINMAX ? GL_NO_ERROR : GL_INVALID_ENUM)) return;
  if (pname == GL_MINMAX_FORMAT) return answerInteger(params, ctx->pixel.minmax.internalFormat);
  if (pname == GL_MINMAX_SINK) return answerInteger(params, ctx->pixel.minmax.sink);
  __glSetError(GL_INVALID_ENUM);
}

}  // namespace

extern "C" {

GLenum __glCheckHistogramArgs(ContextRecord*, GLenum target, GLsizei width, GLenum internalFormat) {
  if ((target != GL_HISTOGRAM && target != GL_PROXY_HISTOGRAM) || !countedFormat(internalFormat))
    return GL_INVALID_ENUM;
  return width < 0 || (width && !std::has_single_bit(static_cast<GLuint>(width))) ? GL_INVALID_VALUE : GL_NO_ERROR;
}

GLenum __glCheckMinmaxArgs(ContextRecord*, GLenum target, GLenum internalFormat) {
  return target == GL_MINMAX && countedFormat(internalFormat) ? GL_NO_ERROR : GL_INVALID_ENUM;
}

int __glResizeHistogram(ContextRecord* ctx, HistogramRecord* record, GLboolean isProxy, GLsizei width,
                        GLenum internalFormat, GLboolean sink) {
  const GLenum baseFormat = countedFormat(internalFormat);
  const std::int64_t bytes = std::int64_t{componentsOf(baseFormat)} * 4 * width;
  if (bytes > largestImagingTable) {
    isProxy ? emptyHistogram(record) : __glSetError(GL_TABLE_TOO_LARGE);
    return 0;
  }
  if (!isProxy && !resizeBlock(ctx, record->counts, static_cast<std::size_t>(bytes))) {
    __glSetError(GL_OUT_OF_MEMORY);
    return 0;
  }
  record->width = width;
  record->internalFormat = internalFormat;
  record->format = record->baseFormat = baseFormat;
  record->type = GL_UNSIGNED_INT;
  setSizes(record);
  record->sink = sink;
  return 1;
}

void __glClearHistogram(ContextRecord*, HistogramRecord* record) {
  std::fill_n(record->counts, record->width * componentsOf(record->baseFormat), 0);
}

void __glSetMinmaxFormat(ContextRecord*, MinmaxRecord* record, GLenum internalFormat, GLboolean sink) {
  record->internalFormat = internalFormat;
  record->format = record->baseFormat = countedFormat(internalFormat);
  record->type = GL_FLOAT;
  record->sink = sink;
}

void __glResetMinmaxValues(ContextRecord*, MinmaxRecord* record) {
  const int components = componentsOf(record->baseFormat);
  std::fill_n(record->values, components, FLT_MAX);
  std::fill_n(record->values + components, components, -FLT_MAX);
}

void __glInitHistogramState(ContextRecord* ctx) {
  __glFreeHistogramState(ctx);
  const HistogramRecord none{.format = GL_RGBA, .internalFormat = GL_RGBA, .baseFormat = GL_RGBA};
  ctx->pixel.histogram = ctx->pixel.histogramProxy = none;
}
void __glFreeHistogramState(ContextRecord* ctx) {
  ctx->pixel.histogram.width = 0;
  resizeBlock(ctx, ctx->pixel.histogram.counts, 0);
}

void __glInitMinmaxState(ContextRecord* ctx) {
  __glSetMinmaxFormat(ctx, &ctx->pixel.minmax, GL_RGBA, GL_FALSE);
  __glResetMinmaxValues(ctx, &ctx->pixel.minmax);
}
void __glFreeMinmaxState(ContextRecord*) {}

void __glim_Histogram(GLenum target, GLsizei width, GLenum internalFormat, GLboolean sink) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || raised(__glCheckHistogramArgs(ctx, target, width, internalFormat))) return;
  const bool isProxy = target == GL_PROXY_HISTOGRAM;
  HistogramRecord* const record = isProxy ? &ctx->pixel.histogramProxy : &ctx->pixel.histogram;
  const bool resized = __glResizeHistogram(ctx, record, isProxy, width, internalFormat, sink);
  if (isProxy) return;
  if (resized) __glClearHistogram(ctx, record);
  markPixelPath(ctx);
}

void __glim_GetHistogram(GLenum target, GLboolean reset, GLenum format, GLenum type, void* values) {
  ContextRecord* const ctx = contextForImages();
  if (!ctx || raised(target == GL_HISTOGRAM ? imagingImageError(format, type) : GL_INVALID_ENUM)) return;
  HistogramRecord* const record = &ctx->pixel.histogram;
  if (!record->counts || !record->width) return;
  readGroups(ctx, {record->counts, record->baseFormat, GL_UNSIGNED_INT, record->width, 1}, format, type, values);
  if (reset) __glClearHistogram(ctx, record);
}

void __glim_ResetHistogram(GLenum target) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || raised(target == GL_HISTOGRAM ? GL_NO_ERROR : GL_INVALID_ENUM)) return;
  __glClearHistogram(ctx, &ctx->pixel.histogram);
}

void __glim_Minmax(GLenum target, GLenum internalFormat, GLboolean sink) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || raised(__glCheckMinmaxArgs(ctx, target, internalFormat))) return;
  __glSetMinmaxFormat(ctx, &ctx->pixel.minmax, internalFormat, sink);
  __glResetMinmaxValues(ctx, &ctx->pixel.minmax);
  markPixelPath(ctx);
}

void __glim_GetMinmax(GLenum target, GLboolean reset, GLenum format, GLenum type, void* values) {
  ContextRecord* const ctx = contextForImages();
  if (!ctx || raised(target == GL_MINMAX ? imagingImageError(format, type) : GL_INVALID_ENUM)) return;
  MinmaxRecord* const record = &ctx->pixel.minmax;
  readGroups(ctx, {record->values, record->baseFormat, GL_FLOAT, 2, 1}, format, type, values);
  if (reset) __glResetMinmaxValues(ctx, record);
}

void __glim_ResetMinmax(GLenum target) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || raised(target == GL_MINMAX ? GL_NO_ERROR : GL_INVALID_ENUM)) return;
  __glResetMinmaxValues(ctx, &ctx->pixel.minmax);
}

void __glim_GetHistogramParameteriv(GLenum target, GLenum pname, GLint* params) {
  __glGetHistogramParameter(target, pname, params);
}
void __glim_GetHistogramParameterfv(GLenum target, GLenum pname, GLfloat* params) {
  __glGetHistogramParameter(target, pname, params);
}
void __glim_GetMinmaxParameteriv(GLenum target, GLenum pname, GLint* params) {
  __glGetMinmaxParameter(target, pname, params);
}
void __glim_GetMinmaxParameterfv(GLenum target, GLenum pname, GLfloat* params) {
  __glGetMinmaxParameter(target, pname, params);
}
}
