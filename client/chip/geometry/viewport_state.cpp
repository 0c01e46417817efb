// Viewport, guard band and scissor.
#include <algorithm>
#include <cmath>

#include "client/chip/geometry/geometry_state.h"
#include "client/context/chip/hook_routines.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/entry/drawable.h"
#include "client/state/coverage.h"

namespace {

std::uint32_t wordOf(float value) { return std::bit_cast<std::uint32_t>(value); }

// Guard band as a multiple of the viewport: primitives are clipped only where they leave it.
struct GuardBand {
  float horizontal = 1, vertical = 1;
};

// Is clipping visible? Outlines and corners appear along the clip edge, a stipple pattern restarts there, and a wide or
// smooth line ends.
bool clippingIsVisible(const ContextRecord* ctx) {
  return ctx->attribs.polygon.drawsOutlines() || coverageOf(ctx).lines() || ctx->attribs.line.width > 1;
}

GuardBand guardBandOf(const ContextRecord* ctx) {
  const GLDrawable& drawable = *ctx->entry.draw;
  const ViewportAttribs& viewport = ctx->attribs.viewport;
  const ChipOptions& options = ctx->chipContext.options;
  const float width = viewport.scale[0], height = std::fabs(viewport.scale[1]);
  const BufferRecord* color = ctx->procs.drawBufferRecord[0];
  // A buffer that is part of the screen is surrounded by other windows' pixels.
  const bool ownBuffer = color && color->surface && color->surface->windowSized;
  const bool covers = viewport.x <= 0 && viewport.y <= 0 && viewport.x + viewport.width >= drawable.width &&
                      viewport.y + viewport.height >= drawable.height;
  if (!ownBuffer || !covers || width == 0 || height == 0 || drawable.chip.isWiderThanItsSurface() ||
      clippingIsVisible(ctx))
    return {};
  const bool fine = drawable.chip.subpixelGrid == 16;
  const float far = fine ? 3007 : 4020, near = fine ? 1087 : 1439;
  const auto reach = [&](float scale, float center, float limit) {
    const float start = center - scale;
    const float band = (scale + std::min(far - (2 * scale + start), near + start)) / scale;
    return limit >= 1 ? std::min(band, limit) : band;
  };
  return {reach(width, viewport.centerRelative[0], options.guardBandX),
          reach(height, viewport.centerRelative[1], options.guardBandY)};
}

int setScissor(ContextRecord* ctx, std::uint32_t topLeft, std::uint32_t bottomRight) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  const bool first = shadow.change(REG_SCISSOR, SCISSOR_CORNER, topLeft);
  return shadow.change(REG_SCISSOR + 4, SCISSOR_CORNER, bottomRight) || first;
}

}  // namespace

extern "C" {

void __TavikComputeViewportRegs(ContextRecord* ctx) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  const ViewportAttribs& viewport = ctx->attribs.viewport;
  const float words[] = {viewport.scale[0],          viewport.centerRelative[0], viewport.scale[1],
                         viewport.centerRelative[1], viewport.scale[2],          viewport.centerZ};
  bool changed = false;
  for (std::uint32_t i = 0; i < 6; i++) changed |= shadow.change(REG_VIEWPORT + 4 * i, ~0u, wordOf(words[i]));
  const GuardBand band = guardBandOf(ctx);
  changed |= shadow.change(REG_GUARD_BAND, ~0u, wordOf(band.vertical));
  changed |= shadow.change(REG_GUARD_BAND + 8, ~0u, wordOf(band.horizontal));
  if (changed) shadow.hwDirty |= HW_VIEWPORT;
}

int __TavikSetScissorStateFromRect(ContextRecord* ctx, GLDrawable* drawable, const SurfaceRectangle* rectangle) {
  const auto corner = [](std::int32_t x, std::int32_t y) {
    return scissorCorner(static_cast<std::uint32_t>(x), static_cast<std::uint32_t>(y));
  };
  if (ctx->chipContext.options.emptyScissor) return setScissor(ctx, EMPTY_SCISSOR[0], EMPTY_SCISSOR[1]);
  const std::int32_t bias = drawable->chip.bias();
  const std::int32_t shift =
      drawable->chip.isWiderThanItsSurface() ? drawable->chip.windowWidth - drawable->chip.surfaceWidth : 0;
  return setScissor(ctx, corner(rectangle->x0 + bias - shift, rectangle->y0 + bias),
                    corner(rectangle->x1 + bias - shift, rectangle->y1 + bias));
}

int __TavikComputeScissorRect(ContextRecord* ctx) {
  GLDrawable* drawable = ctx->entry.draw;
  if (!drawable) return 0;
  const auto& box = ctx->vertex.transform.clipBox;
  const int originX = static_cast<int>(ctx->entry.originX), originY = static_cast<int>(ctx->entry.originY);
  SurfaceRectangle rectangle = {std::max(box.x0 - originX, 0), std::max(box.y0 - originY, 0),
                                std::min(drawable->width, box.x1 - originX) - 1,
                                std::min(drawable->height, box.y1 - originY) - 1};
  // An empty scissor has its first corner after the second. Adjacent corners keep that order wherever the window is,
  // although coordinates wrap at 13 bits.
  if (rectangle.x1 < rectangle.x0 || rectangle.y1 < rectangle.y0) rectangle = {1, 1, 0, 0};
  return __TavikSetScissorStateFromRect(ctx, drawable, &rectangle);
}

void __TavikUpdateScissorState(ContextRecord* ctx) {
  if (__TavikComputeScissorRect(ctx)) ctx->chipContext.shadow.hwDirty |= HW_SCISSOR;
}

void __TavikUpdateViewportState(ContextRecord* ctx) {
  __TavikComputeViewportRegs(ctx);
  __TavikUpdateScissorState(ctx);
}

void __TavikSetHWClipping(ContextRecord* ctx, int on) {
  RegisterShadow& shadow = ctx->chipContext.shadow;
  if (!shadow.change(REG_CLIP_CONTROL, CLIP_NOTHING, on ? 0 : CLIP_NOTHING)) return;
  if (PacketWriter out(ctx, 2); out) out.reg(REG_CLIP_CONTROL, shadow[REG_CLIP_CONTROL]);
}
}
