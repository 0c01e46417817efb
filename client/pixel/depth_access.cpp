#include "client/pixel/depth_access.h"

#include "client/core/context.h"
#include "client/entry/drawable.h"

bool hasCompressedDepth(const ContextRecord* ctx) {
  const GLDrawable* drawable = ctx->entry.draw;
  if (!drawable || !drawable->options.compressedDepth) return false;
  return (drawable->depth && drawable->depth->hasMask) || (drawable->stencil && drawable->stencil->hasMask);
}

void makeDepthReadable(ContextRecord* ctx, const PixelRectangle& rectangle) {
  if (hasCompressedDepth(ctx) && ctx->chip.flushZStencil)
    ctx->chip.flushZStencil(ctx, rectangle.x, rectangle.y, rectangle.width, rectangle.height);
}
