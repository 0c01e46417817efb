// glClear of colour buffers, drawn by the chip: one rectangle for all buffers that are bound.
#include "client/chip/clears/override_rendering.h"
#include "client/chip/hook_routines.h"
#include "client/core/context.h"
#include "client/entry/drawable.h"

namespace {

void __TavikDrawClearRect(ContextRecord* ctx, const GLDrawable* drawable, const DrawBuf* target,
                          const SurfaceRectangle& part) {
  const ColorBufferAttribs& state = ctx->attribs.colorBuffer;
  const float index[4] = {state.clearIndex, 0, 0, 0};
  const bool inScreen = !target->windowSized && !drawable->chip.privateDrawing[0];
  drawRectangles(ctx, {.flags = OVERRIDE_COLOR | (inScreen ? std::uint32_t{OVERRIDE_IN_SCREEN} : 0),
                       .scissor = part,
                       .parts = {part},
                       .color = ctx->misc.visual.colorIndexMode > 0 ? index : state.clearColorUnclamped});
}

}  // namespace

extern "C" void __TavikClearColorBuffer3D(ContextRecord* ctx, GLDrawable* drawable, DrawBuf* target, int x0, int y0,
                                          int x1, int y1, std::uint32_t) {
  __TavikDrawClearRect(ctx, drawable, target, {x0, y0, x1, y1});
}
