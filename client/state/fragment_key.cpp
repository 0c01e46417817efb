#include "client/context/state/fragment_key.h"

#include "client/context/context.h"
#include "client/state/stages.h"

namespace {

void setKey(ContextRecord* ctx, std::uint32_t bit, bool on) {
  std::uint32_t& key = ctx->misc.fixedFragmentKey;
  key = on ? key | bit : key & ~bit;
}

}  // namespace

bool updateFogInEffect(ContextRecord* ctx) {
  EnableFlags& flags = ctx->attribs.enables.flags;
  const bool fog = flags[ENABLE_FOG] && !fragmentStageReplaced(ctx);
  const bool changed = flags[ENABLE_FOG_IN_EFFECT] != fog;
  flags.set(ENABLE_FOG_IN_EFFECT, fog);
  setKey(ctx, KEY_FOG, fog);
  return changed;
}

void updateTwoSideKey(ContextRecord* ctx) { setKey(ctx, KEY_TWO_SIDE, colorsHaveTwoSides(ctx)); }

void updateColorSumKey(ContextRecord* ctx) {
  const EnableFlags& flags = ctx->attribs.enables.flags;
  const bool lit = flags[ENABLE_LIGHTING] && !vertexStageProgrammed(ctx);
  const bool there = !vertexStageProgrammed(ctx) || vertexOutputs(ctx).secondaryColor;
  setKey(ctx, KEY_COLOR_SUM, lit ? ctx->attribs.lighting.separateSpecular : flags[ENABLE_COLOR_SUM] && there);
}

void updateSecondarySourceKey(ContextRecord* ctx) {
  setKey(ctx, KEY_SECONDARY_SOURCE, ctx->attribs.enables.flags[ENABLE_COMBINER_READS_SECONDARY]);
}

void updateDrawBuffersKey(ContextRecord* ctx) {
  std::uint32_t& key = ctx->misc.fixedFragmentKey;
  key = (key & ~KEY_DRAW_BUFFERS) |
        (ctx->attribs.colorBuffer.drawnBufferMask() << KEY_DRAW_BUFFERS_SHIFT & KEY_DRAW_BUFFERS);
}

void updateFogModeKey(ContextRecord* ctx) {
  const GLenum mode = ctx->attribs.fog.mode;
  const std::uint32_t code = mode == GL_EXP ? 1 : mode == GL_EXP2 ? 2 : 0;
  std::uint32_t& key = ctx->misc.fixedFragmentKey;
  key = (key & ~KEY_FOG_MODE) | code << KEY_FOG_MODE_SHIFT;
}
