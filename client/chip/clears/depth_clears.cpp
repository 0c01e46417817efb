// glClear of depth and stencil. The chip keeps a mask beside a depth buffer, in which whole blocks can be marked as
// cleared; what cannot be cleared so is drawn.
#include <algorithm>
#include <bit>

#include "client/chip/clears/override_rendering.h"
#include "client/chip/hook_routines.h"
#include "client/chip/packets.h"
#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/entry/framebuffer_objects.h"
#include "client/shaders/vertex/ffx_state.h"
#include "client/state/setter.h"

namespace {

// The buffer begins at the drawable's corner, and nobody else draws into it.
bool isPrivate(const ContextRecord* ctx, const DrawBuf* depth) {
  return (depth && depth->windowSized) || ctx->entry.draw->chip.privateDrawing[0];
}

// What the scissor lets through, in pixels of the drawable.
SurfaceRectangle clearedPart(const ContextRecord* ctx) {
  const auto& clip = ctx->vertex.transform.clipBox;
  const int x = int(ctx->entry.originX), y = int(ctx->entry.originY);
  return {clip.x0 - x, clip.y0 - y, clip.x1 - x, clip.y1 - y};
}

struct Wish {
  bool depth, stencil;
};

Wish wishOf(const ContextRecord* ctx, GLbitfield mask) {
  const GLModes& modes = *ctx->entry.draw->modes;
  return {mask & GL_DEPTH_BUFFER_BIT && modes.depthSize > 0 && ctx->attribs.depth.depthFlags & DEPTH_WRITES,
          mask & GL_STENCIL_BUFFER_BIT && modes.stencilSize > 0 && ctx->attribs.stencil.writeMask[0]};
}

std::uint32_t overrideFlags(const ContextRecord* ctx, Wish wish) {
  std::uint32_t flags = 0;
  if (wish.depth) flags |= OVERRIDE_DEPTH;
  if (wish.stencil) flags |= OVERRIDE_STENCIL;
  if (!isPrivate(ctx, ctx->entry.draw->depth)) flags |= OVERRIDE_IN_SCREEN;
  return flags;
}

void __TavikDrawZStencilClear(ContextRecord* ctx, GLbitfield mask) {
  const Wish wish = wishOf(ctx, mask);
  const SurfaceRectangle part = clearedPart(ctx);
  if ((!wish.depth && !wish.stencil) || part.x0 >= part.x1 || part.y0 >= part.y1) return;
  drawRectangles(ctx, {overrideFlags(ctx, wish), part, {part}, static_cast<float>(ctx->attribs.depth.clear)});
}

}  // namespace

extern "C" {

void __TavikClearZStencilBuffers(ContextRecord* ctx, GLbitfield mask) {
  ChipContext& chip = ctx->chipContext;
  __TavikAbortZFillPassBatching(ctx);
  if (mask & GL_DEPTH_BUFFER_BIT) chip.hiZDisabled = chip.zFill.depthCleared = true;
  __TavikDrawZStencilClear(ctx, mask);
  if (mask & GL_STENCIL_BUFFER_BIT) chip.stencilling = true;
  markGroup(ctx, DIRTY_DEPTH);
  markGroup(ctx, DIRTY_REVERSE_HIZ);
}
}
