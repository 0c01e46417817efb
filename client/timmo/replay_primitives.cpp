// glBegin, glEnd and glFinish while a frame is replayed. Calls that match only advance the cursors; the recorded data
// that they have passed is submitted in long runs.
#include "client/chip/immediate/entries.h"
#include "client/context/state/errors.h"
#include "client/context/timmo/routines.h"

namespace {

bool matches(const TimmoState& timmo, GLenum mode) {
  return timmo.primitiveCursor->position == timmo.checksumCursor && beginsAs(timmo, *timmo.primitiveCursor, mode);
}

}  // namespace

bool openMatched(ContextRecord* ctx, GLenum mode) {
  TimmoState& timmo = *ctx->timmo;
  while (!matches(timmo, mode)) {
    if (__TavikTCLResyncBeginTIMMO(ctx, mode)) return false;
  }
  __TavikUpdateDeferredState(ctx);
  timmo.openPrimitive = timmo.checksumCursor;
  followState(ctx, timmo.openPrimitive);
  timmo.checksumCursor += 2;
  timmo.primitiveCursor++;
  timmo.latchesStale = true;
  ctx->vertex.cache.primitive = mode;
  ctx->dirty.inBeginEnd = 1;
  return true;
}

extern "C" {

void __glim_TavikTCLBeginCompareTIMMO(GLenum mode) {
  ContextRecord* ctx = currentContext();
  if (ctx->dirty.inBeginEnd) return __glSetError(GL_INVALID_OPERATION);
  if (mode > GL_POLYGON) return __glSetError(GL_INVALID_ENUM);
  if (!prepareRecorded(ctx, mode)) return ctx->dispatch.immediateDispatch.Begin(mode);
  if (!openMatched(ctx, mode)) __glZOXBeginNonTIMMO(ctx, mode);
}

void __glim_TavikTCLEndCompareTIMMO() {
  ContextRecord* ctx = currentContext();
  if (!ctx->dirty.inBeginEnd) return __glSetError(GL_INVALID_OPERATION);
  TimmoState& timmo = *ctx->timmo;
  if (timmo.combineStart && !__TavikTCLFinishCombineTIMMO(ctx)) return __TavikTCLResyncEndTIMMO(ctx);
  const std::uint32_t word = *timmo.checksumCursor;
  if (word != TIMMO_END && word != TIMMO_CONTINUED) return __TavikTCLMismatchEndTIMMO(ctx);
  timmo.checksumCursor++;
  timmo.openPrimitive = nullptr;
  ctx->dirty.inBeginEnd = 0;
}

void __TavikTCLMismatchEndTIMMO(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  std::uint32_t* const marker = timmo.checksumCursor;
  if (*marker != TIMMO_GROUP || boxAt(*timmo.currentBuffer, marker)->word != TIMMO_END)
    return __TavikTCLResyncEndTIMMO(ctx);
  timmo.checksumCursor++;
  timmo.openPrimitive = nullptr;
  ctx->dirty.inBeginEnd = 0;
  __TavikTCLCheckBoundingBoxTIMMO(ctx, marker);
}

void __glim_TavikTCLFinishCompareTIMMO() {
  ContextRecord* ctx = currentContext();
  if (ctx->dirty.inBeginEnd) return __glSetError(GL_INVALID_OPERATION);
  __TavikTCLSendTIMMOBuffer(ctx);
  ctx->procs.finish(ctx);
}
}
