// Convolution filters of the imaging subset. Their memory is allocated at the start, for the maximum size.
#include "client/context/pixel/convolution_filters.h"

#include "client/dispatch/gl_routines.h"
#include "client/pixel/imaging_calls.h"

namespace {

enum { FILTER_1D, FILTER_2D, FILTER_SEPARABLE, FILTERS };

constexpr int componentsOf(GLenum baseFormat) {
  const ImagingFormat* const format = findImagingFormat(baseFormat);
  return format ? format->components : 0;
}

ConvolutionFilterRecord* findFilter(ContextRecord* ctx, GLenum target) {
  const GLenum place = target - GL_CONVOLUTION_1D;
  return place < FILTERS ? &ctx->pixel.convolution[place] : nullptr;
}

void describe(ConvolutionFilterRecord* record, GLenum internalFormat, GLsizei width, GLsizei height) {
  record->width = width;
  record->height = height;
  record->internalFormat = internalFormat;
  record->baseFormat = record->format = __glConvolutionBaseFormat(internalFormat);
  record->type = GL_FLOAT;
}

// All weights of a filter, or the row weights of a separable one.
ImagingGroups firstWeights(const ConvolutionFilterRecord* record) {
  const bool separable = record->target == GL_SEPARABLE_2D;
  return {record->filter, record->baseFormat, GL_FLOAT, record->width, separable ? 1 : record->height};
}
ImagingGroups columnWeights(const ConvolutionFilterRecord* record) {
  return {record->filter + record->width * componentsOf(record->baseFormat), record->baseFormat, GL_FLOAT,
          record->height, 1};
}

// Is the target a filter of this kind, with valid arguments? Otherwise raises a GL error.
bool accepted(ContextRecord* ctx, GLenum kind, GLenum target, GLenum internalFormat, GLsizei width, GLsizei height,
              GLenum format, GLenum type) {
  GLenum error = GL_NO_ERROR;
  if (__glCheckConvolutionFilterArgs(ctx, target, width, height, internalFormat, format, type, &error) &&
      target != kind)
    error = GL_INVALID_ENUM;
  return !raised(error);
}

void load(ContextRecord* ctx, GLenum kind, GLenum target, GLenum internalFormat, GLsizei width, GLsizei height,
          GLenum format, GLenum type, const void* image, const void* column = nullptr) {
  if (accepted(ctx, kind, target, internalFormat, width, height, format, type))
    __glLoadConvolutionFilter(ctx, findFilter(ctx, kind), internalFormat, width, height, format, type, image, column);
}

void copy(GLenum kind, GLenum target, GLenum internalFormat, GLint x, GLint y, GLsizei width, GLsizei height) {
  ContextRecord* const ctx = contextForImages();
  if (ctx && accepted(ctx, kind, target, internalFormat, width, height, GL_RGBA, GL_FLOAT))
    __glCopyConvolutionFilter(ctx, findFilter(ctx, kind), internalFormat, x, y, width, height);
}

// The filter whose weights a query returns; null: GL error.
const ConvolutionFilterRecord* filterToRead(ContextRecord* ctx, GLenum target, bool separable, GLenum format,
                                            GLenum type) {
  GLenum error = GL_NO_ERROR;
  if (__glCheckConvolutionFilterArgs(ctx, target, 0, 0, GL_RGBA, format, type, &error) &&
      (target == GL_SEPARABLE_2D) != separable)
    error = GL_INVALID_ENUM;
  return raised(error) ? nullptr : findFilter(ctx, target);
}

// Integers are normalised: their full range is -1 to 1.
float borderComponent(GLfloat value) { return value; }
float borderComponent(GLint value) { return static_cast<float>(value) * 0x1p-31f + 0x1p-32f; }

GLenum borderMode(GLint value) { return static_cast<GLenum>(value); }
GLenum borderMode(GLfloat value) { return static_cast<GLenum>(__glFloatToInt(value)); }

template <class T>
void __glSetConvolutionParameter(GLenum target, GLenum pname, const T* params) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  ConvolutionFilterRecord* const record = findFilter(ctx, target);
  if (raised(record ? GL_NO_ERROR : GL_INVALID_ENUM)) return;
  if (pname == GL_CONVOLUTION_BORDER_MODE) {
    const GLenum mode = borderMode(*params);
    if (mode != GL_REDUCE && mode != GL_CONSTANT_BORDER && mode != GL_REPLICATE_BORDER)
      return __glSetError(GL_INVALID_ENUM);
    record->borderMode = mode;
    markPixelPath(ctx);  // whether images lose their border is derived state
    return;
  }
  for (int i = 0; i < 4; ++i)
    if (pname == GL_CONVOLUTION_BORDER_COLOR)
      record->borderColor[i] = borderComponent(params[i]);
    else
      (pname == GL_CONVOLUTION_FILTER_SCALE ? record->scale : record->bias)[i] = static_cast<float>(params[i]);
}

template <class T>
void setVector(GLenum target, GLenum pname, const T* params) {
  if (__glConvolutionParameterfv_size(pname) < 0) return __glSetError(GL_INVALID_ENUM);
  __glSetConvolutionParameter(target, pname, params);
}

template <class T>
void setOne(GLenum target, GLenum pname, T param) {
  if (pname != GL_CONVOLUTION_BORDER_MODE) return __glSetError(GL_INVALID_ENUM);
  __glSetConvolutionParameter(target, pname, &param);
}

template <class T>
void __glGetConvolutionParameter(GLenum target, GLenum pname, T* params) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  const ConvolutionFilterRecord* const record = findFilter(ctx, target);
  const bool hasHeight = target != GL_CONVOLUTION_1D;
  const Limits& limits = ctx->limits;
  if (!record || (!hasHeight && (pname == GL_CONVOLUTION_HEIGHT || pname == GL_MAX_CONVOLUTION_HEIGHT)))
    return __glSetError(GL_INVALID_ENUM);
  switch (pname) {
    case GL_CONVOLUTION_BORDER_MODE:
      return answerInteger(params, record->borderMode);
    case GL_CONVOLUTION_FILTER_SCALE:
      return answer(params, record->scale);
    case GL_CONVOLUTION_FILTER_BIAS:
      return answer(params, record->bias);
    case GL_CONVOLUTION_BORDER_COLOR:
      return answer(params, record->borderColor);
    case GL_CONVOLUTION_FORMAT:
      return answerInteger(params, record->baseFormat);
    case GL_CONVOLUTION_WIDTH:
      return answerInteger(params, static_cast<GLuint>(record->width));
    case GL_CONVOLUTION_HEIGHT:
      return answerInteger(params, static_cast<GLuint>(record->height));
    case GL_MAX_CONVOLUTION_WIDTH:
      return answerInteger(params, static_cast<GLuint>(limits.convolutionWidth));
    case GL_MAX_CONVOLUTION_HEIGHT:
      return answerInteger(params, static_cast<GLuint>(limits.convolutionHeight));
    default:
      __glSetError(GL_INVALID_ENUM);
  }
}

}  // namespace

extern "C" {

GLenum __glConvolutionBaseFormat(GLenum internalFormat) { return imagingBaseFormat(internalFormat); }

bool __glCheckConvolutionFilterArgs(ContextRecord* ctx, GLenum target, GLsizei width, GLsizei height,
                                    GLenum internalFormat, GLenum format, GLenum type, GLenum* error) {
  const bool fits = width >= 0 && width <= ctx->limits.convolutionWidth &&
                    (target == GL_CONVOLUTION_1D || (height >= 0 && height <= ctx->limits.convolutionHeight));
  *error = !findFilter(ctx, target)                     ? GL_INVALID_ENUM
           : !fits                                      ? GL_INVALID_VALUE
           : !__glConvolutionBaseFormat(internalFormat) ? GL_INVALID_ENUM
                                                        : imagingImageError(format, type);
  return *error == GL_NO_ERROR;
}

int __glConvolutionParameterfv_size(GLenum pname) {
  switch (pname) {
    case GL_CONVOLUTION_BORDER_MODE:
      return 1;
    case GL_CONVOLUTION_FILTER_SCALE:
    case GL_CONVOLUTION_FILTER_BIAS:
    case GL_CONVOLUTION_BORDER_COLOR:
      return 4;
    default:
      return -1;
  }
}

void __glScaleBiasConvolutionFilter(ConvolutionFilterRecord* record) {
  const bool separable = record->target == GL_SEPARABLE_2D;
  const int weights = separable ? record->width + record->height : record->width * record->height;
  scaleAndBias(record->filter, weights, record->baseFormat, record->scale, record->bias);
}

void __glLoadConvolutionFilter(ContextRecord* ctx, ConvolutionFilterRecord* record, GLenum internalFormat,
                               GLsizei width, GLsizei height, GLenum format, GLenum type, const void* image,
                               const void* column) {
  if (!record->filter) return __glSetError(GL_OUT_OF_MEMORY);
  describe(record, internalFormat, width, height);
  loadGroups(ctx, {format, type, image}, firstWeights(record), ImagingRange::plain);
  if (record->target == GL_SEPARABLE_2D)
    loadGroups(ctx, {format, type, column}, columnWeights(record), ImagingRange::plain);
  __glScaleBiasConvolutionFilter(record);
  markPixelPath(ctx);
}

void __glCopyConvolutionFilter(ContextRecord* ctx, ConvolutionFilterRecord* record, GLenum internalFormat, GLint x,
                               GLint y, GLsizei width, GLsizei height) {
  if (!record->filter) return __glSetError(GL_OUT_OF_MEMORY);
  describe(record, internalFormat, width, height);
  copyGroups(ctx, x, y, firstWeights(record));
  __glScaleBiasConvolutionFilter(record);
  markPixelPath(ctx);
}

void __glInitConvolutionState(ContextRecord* ctx) {
  const auto width = static_cast<std::size_t>(ctx->limits.convolutionWidth);
  const auto height = static_cast<std::size_t>(ctx->limits.convolutionHeight);
  const std::size_t weights[FILTERS] = {width, width * height, width + height};
  __glFreeConvolutionState(ctx);
  for (GLenum i = 0; i < FILTERS; ++i)
    ctx->pixel.convolution[i] = {.target = GL_CONVOLUTION_1D + i,
                                 .filter = static_cast<float*>(ctx->imports.calloc(4 * weights[i], sizeof(float))),
                                 .baseFormat = GL_RGBA,
                                 .internalFormat = GL_RGBA,
                                 .format = GL_RGBA,
                                 .type = GL_FLOAT,
                                 .scale = {1, 1, 1, 1},
                                 .borderMode = GL_REDUCE};
}

void __glFreeConvolutionState(ContextRecord* ctx) {
  for (ConvolutionFilterRecord& record : ctx->pixel.convolution) resizeBlock(ctx, record.filter, 0);
}

void __gllei_ConvolutionFilter1D(ContextRecord* ctx, GLenum target, GLenum internalFormat, GLsizei width, GLenum format,
                                 GLenum type, const void* image) {
  load(ctx, GL_CONVOLUTION_1D, target, internalFormat, width, 1, format, type, image);
}
void __gllei_ConvolutionFilter2D(ContextRecord* ctx, GLenum target, GLenum internalFormat, GLsizei width,
                                 GLsizei height, GLenum format, GLenum type, const void* image) {
  load(ctx, GL_CONVOLUTION_2D, target, internalFormat, width, height, format, type, image);
}
void __gllei_SeparableFilter2D(ContextRecord* ctx, GLenum target, GLenum internalFormat, GLsizei width, GLsizei height,
                               GLenum format, GLenum type, const void* row, const void* column) {
  load(ctx, GL_SEPARABLE_2D, target, internalFormat, width, height, format, type, row, column);
}

void __glim_ConvolutionFilter1D(GLenum target, GLenum internalFormat, GLsizei width, GLenum format, GLenum type,
                                const void* image) {
  if (ContextRecord* const ctx = contextForImages())
    __gllei_ConvolutionFilter1D(ctx, target, internalFormat, width, format, type, image);
}
void __glim_ConvolutionFilter2D(GLenum target, GLenum internalFormat, GLsizei width, GLsizei height, GLenum format,
                                GLenum type, const void* image) {
  if (ContextRecord* const ctx = contextForImages())
    __gllei_ConvolutionFilter2D(ctx, target, internalFormat, width, height, format, type, image);
}
void __glim_SeparableFilter2D(GLenum target, GLenum internalFormat, GLsizei width, GLsizei height, GLenum format,
                              GLenum type, const void* row, const void* column) {
  if (ContextRecord* const ctx = contextForImages())
    __gllei_SeparableFilter2D(ctx, target, internalFormat, width, height, format, type, row, column);
}

void __glim_CopyConvolutionFilter1D(GLenum target, GLenum internalFormat, GLint x, GLint y, GLsizei width) {
  copy(GL_CONVOLUTION_1D, target, internalFormat, x, y, width, 1);
}
void __glim_CopyConvolutionFilter2D(GLenum target, GLenum internalFormat, GLint x, GLint y, GLsizei width,
                                    GLsizei height) {
  copy(GL_CONVOLUTION_2D, target, internalFormat, x, y, width, height);
}

void __glim_GetConvolutionFilter(GLenum target, GLenum format, GLenum type, void* image) {
  ContextRecord* const ctx = contextForImages();
  if (!ctx) return;
  if (const ConvolutionFilterRecord* const record = filterToRead(ctx, target, false, format, type))
    readGroups(ctx, firstWeights(record), format, type, image);
}

void __glim_GetSeparableFilter(GLenum target, GLenum format, GLenum type, void* row, void* column, void*) {
  ContextRecord* const ctx = contextForImages();
  if (!ctx) return;
  const ConvolutionFilterRecord* const record = filterToRead(ctx, target, true, format, type);
  if (!record) return;
  readGroups(ctx, firstWeights(record), format, type, row);
  readGroups(ctx, columnWeights(record), format, type, column);
}

void __glim_ConvolutionParameteri(GLenum target, GLenum pname, GLint param) { setOne(target, pname, param); }
void __glim_ConvolutionParameterf(GLenum target, GLenum pname, GLfloat param) { setOne(target, pname, param); }
void __glim_ConvolutionParameteriv(GLenum target, GLenum pname, const GLint* params) {
  setVector(target, pname, params);
}
void __glim_ConvolutionParameterfv(GLenum target, GLenum pname, const GLfloat* params) {
  setVector(target, pname, params);
}
void __glim_GetConvolutionParameteriv(GLenum target, GLenum pname, GLint* params) {
  __glGetConvolutionParameter(target, pname, params);
}
void __glim_GetConvolutionParameterfv(GLenum target, GLenum pname, GLfloat* params) {
  __glGetConvolutionParameter(target, pname, params);
}
}
