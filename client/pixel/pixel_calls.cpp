// glDrawPixels, glReadPixels and glCopyPixels: check the arguments, validate, and call the installed procedures.
#include "client/context/entry/pixel_window.h"
#include "client/context/pixel/validate_first.h"
#include "client/context/state/color_indexes.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"
#include "client/pixel/pixel_rectangles.h"
#include "client/texture/image_checks.h"
#include "client/vertex/vertex_pipeline.h"

namespace {

bool refuse(GLenum error) { return __glSetError(error), false; }

enum class FormatKind { none, index, color, depth };
FormatKind kindOf(GLenum format) {
  switch (format) {
    case GL_COLOR_INDEX:
    case GL_STENCIL_INDEX:
      return FormatKind::index;
    case GL_DEPTH_COMPONENT:
      return FormatKind::depth;
    default:
      return isColorFormatOfGL(format) ? FormatKind::color : FormatKind::none;
  }
}

bool checkType(GLenum format, GLenum type, GLenum bitmapError) {
  if (type == GL_BITMAP) return kindOf(format) == FormatKind::index || refuse(bitmapError);
  const GLenum error = checkPixelType(format, type);
  return !error || refuse(error);
}

bool hasBufferFor(const ContextRecord* ctx, GLenum format) {
  if (format == GL_STENCIL_INDEX) return ctx->entry.buffers.stencil.bits > 0;
  if (format == GL_DEPTH_COMPONENT) return ctx->entry.buffers.depth.bits > 0;
  return format != GL_COLOR_INDEX || drawsIndexes(ctx);
}

// Writes a token in feedback mode. True: there is something to draw.
bool isRendering(ContextRecord* ctx, void (*feedback)(ContextRecord*, SoftwareVertex*)) {
  if (!ctx->attribs.current.rasterPositionValid) return false;
  if (ctx->misc.renderMode == GL_FEEDBACK) feedback(ctx, &ctx->attribs.current.rasterPosition);
  return ctx->misc.renderMode == GL_RENDER;
}

bool liesOutside(const PixelWindow& window, int x, int y, int width, int height) {
  return std::int64_t{x} + width < 0 || x > window.width || std::int64_t{y} + height < 0 || y > window.height;
}

}  // namespace

extern "C" {

int __glCheckDrawPixelArgs(ContextRecord* ctx, int width, int height, GLenum format, GLenum type) {
  if (width < 0 || height < 0) return refuse(GL_INVALID_VALUE);
  const FormatKind kind = kindOf(format);
  if (kind == FormatKind::none) return refuse(GL_INVALID_ENUM);
  if ((format == GL_STENCIL_INDEX && !hasBufferFor(ctx, format)) || (kind == FormatKind::color && drawsIndexes(ctx)))
    return refuse(GL_INVALID_OPERATION);
  return checkType(format, type, GL_INVALID_ENUM);
}

int __glCheckReadPixelArgs(ContextRecord* ctx, int width, int height, GLenum format, GLenum type) {
  if (width < 0 || height < 0) return refuse(GL_INVALID_VALUE);
  if (kindOf(format) == FormatKind::none) return refuse(GL_INVALID_ENUM);
  if (!hasBufferFor(ctx, format)) return refuse(GL_INVALID_OPERATION);
  return checkType(format, type, GL_INVALID_OPERATION);
}

void __glim_DrawPixels(GLsizei width, GLsizei height, GLenum format, GLenum type, const void* pixels) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (validateFirst(ctx)) return ctx->dispatch.immediateDispatch.DrawPixels(width, height, format, type, pixels);
  if (!__glCheckDrawPixelArgs(ctx, width, height, format, type)) return;
  if (!__glCurrentFragmentProgramValid(ctx)) return __glSetError(GL_INVALID_OPERATION);
  if (isRendering(ctx, __glFeedbackDrawPixels)) ctx->procs.drawPixels(ctx, width, height, format, type, pixels, 0);
}

void __glim_CopyPixels(GLint x, GLint y, GLsizei width, GLsizei height, GLenum type) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (validateFirst(ctx)) return ctx->dispatch.immediateDispatch.CopyPixels(x, y, width, height, type);
  if (width < 0 || height < 0) return __glSetError(GL_INVALID_VALUE);
  GLenum format = drawsIndexes(ctx) ? GL_COLOR_INDEX : GL_RGBA;
  if (type == GL_DEPTH)
    format = GL_DEPTH_COMPONENT;
  else if (type == GL_STENCIL)
    format = GL_STENCIL_INDEX;
  else if (type != GL_COLOR)
    return __glSetError(GL_INVALID_ENUM);
  if (!hasBufferFor(ctx, format) || !__glCurrentFragmentProgramValid(ctx)) return __glSetError(GL_INVALID_OPERATION);
  updateReadWindow(ctx);
  if (isRendering(ctx, __glFeedbackCopyPixels)) ctx->procs.copyPixels(ctx, x, y, width, height, format);
}

void __glim_ReadPixels(GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type, void* pixels) {
  ContextRecord* ctx = currentContext();
  if (width < 0 || height < 0) return __glSetError(GL_INVALID_VALUE);
  if (!hasBufferFor(ctx, format)) return __glSetError(GL_INVALID_OPERATION);
  if (!contextOutsideBegin() || !readWindow(ctx).drawable) return;
  updateReadWindow(ctx);
  if (liesOutside(readWindow(ctx), x, y, width, height)) return;
  if (validateFirst(ctx)) return ctx->dispatch.immediateDispatch.ReadPixels(x, y, width, height, format, type, pixels);
  if (!__glCheckReadPixelArgs(ctx, width, height, format, type)) return;
  ctx->procs.readPixels(ctx, x, y, width, height, format, type, pixels);
}
}
