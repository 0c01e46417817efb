// Shadow volumes count surfaces in the stencil buffer where the depth test fails. Hierarchical Z must not reject such
// fragments, as they change the stencil buffer; those that pass change nothing. So the depth test is reversed: what
// passed fails now, and is rejected early by a reversed hierarchical Z in an area of its own. That is computed from the
// depth buffer once a frame, and is valid until depths are written.
#include <utility>

#include "client/chip/clears/override_rendering.h"
#include "client/chip/fragments/pixel_state.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/state/counted_samples.h"

namespace {

// With fewer passes in a frame, the second area is not worth its cost.
constexpr std::uint32_t passesWorthIt = 3;

// Does the draw only count hidden surfaces in the stencil buffer? Only then does the reversed test, GREATER with the
// stencil operations exchanged, give the same result.
bool countsHiddenSurfaces(const ContextRecord* ctx) {
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  return enabled[ENABLE_DEPTH_TEST] && enabled[ENABLE_STENCIL_TEST] && !ctx->attribs.colorBuffer.colorMaskBits() &&
         !(ctx->attribs.depth.depthFlags & (DEPTH_WRITES | DEPTH_NOT_LEQUAL)) &&
         !(ctx->attribs.stencil.stencilFlags & (STENCIL_TESTS | STENCIL_FRONT_OPS | STENCIL_BACK_OPS)) &&
         !countsFragments(enabled);
}

bool reversesThisPass(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  if (!countsHiddenSurfaces(ctx)) return false;
  if (std::exchange(chip.frameMark, false)) chip.lastReversiblePasses = std::exchange(chip.reversiblePasses, 0);
  ++chip.reversiblePasses;
  if (chip.lastReversiblePasses <= passesWorthIt) return false;
  if (chip.reversedHiZ) return !chip.depthPassSeen;
  chip.reversedDepth = chip.reversedHiZ = true;
  chip.depthPassSeen = false;
  __TavikReverseHiZFill(ctx, 1);
  return true;
}

void selectArea(ContextRecord* ctx) {
  PacketWriter out(ctx, 4);
  if (!out) return;
  out.reg(REG_DEPTH_CACHE, DEPTH_CACHE_INVALIDATE);
  recordWord(ctx, out.position() + 1, PUMP_HIZ_OFFSET, ctx->chipContext.reversedDepth);
  out.reg(REG_HIZ_OFFSET, ctx->chipContext.reversedDepth);
}

}  // namespace

extern "C" {

void __TavikUpdateReverseHiZ(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  const GLDrawable* drawable = ctx->entry.draw;
  const bool before = std::exchange(chip.reversedDepth, false);
  const bool possible = drawable && drawable->depth && drawable->depth->hiZ.secondSize;
  chip.reversedDepth = possible && reversesThisPass(ctx);
  if (ctx->attribs.depth.depthFlags & DEPTH_WRITES) chip.depthPassSeen = true;
  if (chip.reversedDepth == before) return;
  selectArea(ctx);
  __TavikUpdateDepthTestState(ctx);
  __TavikUpdateStencilTestState(ctx);
}

// Draws over the window, so that the chip computes hierarchical Z again.
void __TavikReverseHiZFill(ContextRecord* ctx, int on) {
  const GLDrawable* drawable = ctx->entry.draw;
  const SurfaceRectangle inside{1, 1, drawable->width - 1, drawable->height - 1};
  selectArea(ctx);
  drawRectangles(ctx, {.flags = OVERRIDE_HIZ | OVERRIDE_STENCIL | (on ? 0 : std::uint32_t{OVERRIDE_HIZ_FORWARD}),
                       .scissor = inside,
                       .parts = {inside},
                       .depth = static_cast<float>(ctx->attribs.depth.clear)});
}
}
