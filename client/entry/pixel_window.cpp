#include "client/context/entry/pixel_window.h"

#include <algorithm>
#include <climits>

#include "client/entry/screen.h"

namespace {

SurfaceRectangle reachOf(const GLDrawable* drawable, bool shared) {
  if (!drawable || !shared) return {0, 0, INT_MAX, INT_MAX};
  const DrawablePrivate& self = *drawable->self;
  const DRIUtilScreen& screen = *drawable->screen->util;
  return {-self.x, -self.y, screen.width - self.x, screen.height - self.y};
}

}  // namespace

SurfaceRectangle PixelWindow::reach() const {
  const SurfaceRectangle buffer = reachOf(drawable, shared);
  return {std::max(buffer.x0, 0), std::max(buffer.y0, 0), std::min(buffer.x1, width), std::min(buffer.y1, height)};
}

bool hasPixels(const GLDrawable* drawable, const DrawBuf& buffer, int x, int y, int width, int height) {
  if (x < 0 || y < 0 || x > drawable->width - width || y > drawable->height - height) return false;
  const SurfaceRectangle reach = reachOf(drawable, !buffer.windowSized);
  const int top = drawable->yInverted ? drawable->height - y - height : y;
  return x >= reach.x0 && x + width <= reach.x1 && top >= reach.y0 && top + height <= reach.y1;
}

bool PixelWindow::owns(int x, int y) const { return ownsRow(x, y, 1); }

bool PixelWindow::ownsRow(int x, int y, int count) const {
  const DrawablePrivate& self = *drawable->self;
  x += self.x - originX, y += self.y - originY;
  return std::any_of(self.clips, self.clips + self.clipCount, [=](const ClipRect& clip) {
    return x >= clip.x1 && x + count <= clip.x2 && y >= clip.y1 && y < clip.y2;
  });
}

PixelWindow readWindow(const ContextRecord* ctx) {
  PixelWindow window = drawWindow(ctx);
  GLDrawable* const drawable = ctx->entry.read;
  if (drawable == window.drawable || !drawable) return window;
  const ColorBufferRecord* const record = ctx->procs.readBufferRecord;
  window.drawable = drawable;
  window.width = drawable->width;
  window.height = drawable->height;
  window.yInverted = drawable->yInverted;
  window.shared = record && record->surface && !record->surface->windowSized;
  return window;
}

bool isOfReadWindow(const ContextRecord* ctx, const DrawBuf* buffer) {
  const GLDrawable* const drawable = ctx->entry.read;
  if (!drawable || !buffer) return false;
  const DrawBuf* const buffers[] = {drawable->front, drawable->back,    drawable->frontRight, drawable->backRight,
                                    drawable->depth, drawable->stencil, drawable->resolve};
  return std::ranges::find(buffers, buffer) != std::end(buffers) ||
         (drawable->aux && buffer >= drawable->aux && buffer < drawable->aux + maxAuxBuffers);
}

void followReadWindow(ContextRecord* ctx) {
  GLDrawable* const drawable = ctx->entry.read;
  if (!drawable || drawable == ctx->entry.draw) return;
  drawable->lock(drawable, ctx);
  drawable->unlock(drawable);
}
