// glCopyPixels on the chip: colours that go from one buffer into another, or elsewhere in the same, as they are.
#include <algorithm>
#include <utility>

#include "client/chip/blits/blit_3d.h"
#include "client/core/context.h"
#include "client/entry/buffer_record.h"
#include "client/entry/command_buffer.h"
#include "client/entry/drawable.h"
#include "client/pixel/chip_surfaces.h"
#include "client/pixel/pixel_span.h"

namespace {

// Copies of the engines do nothing else to a pixel, and write the whole of it.
constexpr std::uint32_t perPixelWork = RASTER_DEPTH_TEST | RASTER_TEXTURED | RASTER_POLYGON_STIPPLE |
                                       RASTER_STENCIL_TEST | RASTER_LOGIC_OP | RASTER_BLEND | RASTER_COLOR_MASK |
                                       RASTER_ALPHA_TEST;

bool isPlain(const ContextRecord* ctx, const PixelSpanInfo* info) {
  const DrawBuf* to = ctx->procs.drawBufferRecord[0] ? ctx->procs.drawBufferRecord[0]->surface : nullptr;
  const DrawBuf* from = ctx->procs.readBufferRecord ? ctx->procs.readBufferRecord->surface : nullptr;
  const auto isUnit = [](float zoom) { return zoom == 1 || zoom == -1; };
  return from && to && info->dst.format == GL_RGBA && !info->spanProcCount && isUnit(info->zoomX) &&
         isUnit(info->zoomY) && !(ctx->procs.raster.unit[0] & perPixelWork) && ctx->procs.drawSurfaceCount == 1 &&
         ctx->procs.drawPixelsStore == ctx->procs.store && !from->multisampled && !to->multisampled && !from->mapped &&
         !to->mapped && from->format == to->format;
}

SurfaceRectangle rectangleFrom(const ContextRecord* ctx, const PixelSpanInfo* info, const DrawBuf* buffer) {
  const GLDrawable* drawable = ctx->entry.read;
  int x = int(info->readX - ctx->entry.originX), y = int(info->readY - ctx->entry.originY);
  if (ctx->entry.yInverted) y -= info->height - 1;
  if (!buffer->windowSized) x += drawable->x, y += drawable->y;
  return {x, y, x + info->width, y + info->height};
}

// Turned over when the image is.
SurfaceRectangle rectangleTo(const ContextRecord* ctx, const PixelSpanInfo* info, const DrawBuf* buffer) {
  const GLDrawable* drawable = ctx->entry.draw;
  int x = (info->colAdd > 0 ? info->startCol : info->startCol - info->width + 1) - int(ctx->entry.originX);
  int y = (info->rowAdd > 0 ? info->startRow : info->startRow - info->height + 1) - int(ctx->entry.originY);
  if (!buffer->windowSized) x += drawable->x, y += drawable->y;
  SurfaceRectangle to{x, y, x + info->width, y + info->height};
  if (info->colAdd < 0) std::swap(to.x0, to.x1);
  if ((info->rowAdd < 0) != ctx->entry.yInverted) std::swap(to.y0, to.y1);
  return to;
}

// The 2D engine is quicker, but turns nothing over.
bool copyInWindow(ContextRecord* ctx, BltSurface& from, BltSurface& to) {
  GLDrawable* drawable = ctx->entry.draw;
  const bool turned = to.rectangle.x0 > to.rectangle.x1 || to.rectangle.y0 > to.rectangle.y1;
  BlitRequest request{.source = &from, .destination = &to, .flags = turned ? BLIT_UPRIGHT : BLIT_BY_CLIP};
  if (turned) return drawCopyInWindow(ctx, drawable, &request);
  __glZOXSubmitBM(ctx);
  Stamp drawn = 0;
  request.stamp = &drawn;
  const int done = drawable->chip.hooks.colorBlt(drawable, &request);
  Stamp& last = ctx->chipContext.commands.lastSubmitted;  // whoever waits for the context waits for this too
  last = std::max(last, drawn);
  return done;
}

}  // namespace

extern "C" int __TavikCopyPixels3D(ContextRecord* ctx, PixelSpanInfo* info) {
  pickDrawPixelsStore(ctx);
  if (!ctx->chip.colorBlt3DSync || !isPlain(ctx, info)) return 0;
  DrawBuf *from = ctx->procs.readBufferRecord->surface, *to = ctx->procs.drawBufferRecord[0]->surface;
  BltSurface source, destination;
  tnxX11DrawableBufToBltSurface(ctx->entry.read, from, &source, 0);
  tnxX11DrawableBufToBltSurface(ctx->entry.draw, to, &destination, 0);
  source.rectangle = rectangleFrom(ctx, info, from);
  destination.rectangle = rectangleTo(ctx, info, to);
  if (!info->overlap) return copyInWindow(ctx, source, destination);

  constexpr std::uint32_t onCard = 1;
  TemporarySurface between(ctx, onCard, info->width, info->height, {source.glFormat, source.glType, 4, source.format});
  const int done =
      between && copyInWindow(ctx, source, between.surface) && copyInWindow(ctx, between.surface, destination);
  __glZOXWaitForTimestamp(ctx);  // the surface goes
  return done;
}
