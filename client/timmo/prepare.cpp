// Common start of glBegin and array draws, for recording and replay.
#include "client/chip/arrays/vertex_feed.h"
#include "client/context/chip/pixel_shader_state.h"
#include "client/context/chip/primitives.h"
#include "client/context/timmo/routines.h"
#include "client/state/coverage.h"

namespace {

bool validationDue(ContextRecord* ctx, GLenum mode) {
  const TransformPath& path = ctx->chipContext.path;
  choosePrimitive(ctx, mode);
  const auto emulation = static_cast<std::uint32_t>(__TavikTCLPrimEmulationMode(ctx, __TavikTCLprimToHwTable[mode]));
  return ctx->dirty.validateNeeded || emulation != path.emulationMode || path.vertexFeed != FEED_STREAMS;
}

bool emulationReady(const ContextRecord* ctx, GLenum mode) {
  const PixelShaderState* shader = ctx->chipContext.pixelShader;
  return !ctx->chipContext.stippleActive || !shader || shader->primitiveClass == static_cast<int>(mode);
}

}  // namespace

bool prepareRecorded(ContextRecord* ctx, GLenum mode) {
  TimmoState& timmo = *ctx->timmo;
  const auto feed = [ctx] {
    __TavikTCLSendTIMMOBuffer(ctx);  // before the state that validation writes
    return FEED_STREAMS;
  };
  if (validationDue(ctx, mode)) validateDraw(ctx, mode, feed, [] { return true; });
  if (!timmo.stateAllows || !timmo.inputs.count) {
    __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_SUSPEND);
    return false;
  }
  const ChipContext& chip = ctx->chipContext;
  if (chip.vertexUnitCountAlt && chip.path.inlineControl) {
    __TavikTCLSendTIMMOBuffer(ctx);
    loadFeedControl(ctx, FEED_STREAMS);
  }
  const bool ready = timmo.mode == TIMMO_REPLAY ? !__TavikTCLCompareStippleStateTIMMO(ctx, mode)
                                                : __TavikTCLRecordStippleStateTIMMO(ctx, mode);
  if (!ready) {
    __TavikTCLSendTIMMOBuffer(ctx);
    prepareEmulation(ctx, mode);
  }
  return true;
}

extern "C" {
int __TavikTCLRecordStippleStateTIMMO(ContextRecord* ctx, GLenum mode) { return emulationReady(ctx, mode); }
int __TavikTCLCompareStippleStateTIMMO(ContextRecord* ctx, GLenum mode) { return !emulationReady(ctx, mode); }
}
