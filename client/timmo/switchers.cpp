// glBegin and array draws of the immediate table, while frames are recorded. The first one of a frame, and the first
// one after other calls, installs the recording's dispatch table.
#include "client/chip/arrays/elements.h"
#include "client/chip/arrays/vertex_feed.h"
#include "client/context/timmo/routines.h"
#include "client/state/coverage.h"

namespace {

bool mayEnter(const ContextRecord* ctx) {
  const TimmoState* timmo = ctx->timmo;
  return timmo && timmo->mode != TIMMO_OFF && timmo->currentBuffer && !ctx->lists.compiling && ctx->lists.depth <= 0 &&
         !ctx->dirty.inBeginEnd;
}

// Validates state, and installs the dispatch table for recording or replay. Null: the call is not recorded. Validation
// may also have installed other entry points.
DispatchTable* enter(ContextRecord* ctx, GLenum mode) {
  if (!mayEnter(ctx) || mode > GL_POLYGON) return nullptr;
  choosePrimitive(ctx, mode);
  TimmoState& timmo = *ctx->timmo;
  const auto feed = [&] {
    __TavikTCLSendTIMMOBuffer(ctx);  // before the state that validation writes
    return timmo.stateAllows ? FEED_STREAMS : FEED_INLINE;
  };
  const InstalledEntries& installed = ctx->dispatch.immediateDispatch.installed;
  const auto mayContinue = [&] { return installed.records && installed.vertices == VertexEntries::chip; };
  if (ctx->dirty.validateNeeded && !validateDraw(ctx, mode, feed, mayContinue)) return nullptr;
  // Recorded polygons have no edge flags.
  const bool edges = ctx->chipContext.path.polygonNotFilled && !ctx->attribs.current.edgeFlag;
  if (!timmo.stateAllows || !timmo.inputs.count || edges || ctx->misc.renderMode != GL_RENDER) return nullptr;
  __TavikUpdateDeferredState(ctx);
  DispatchTable* table = timmo.mode == TIMMO_REPLAY ? replayTable(ctx) : recordingTable(ctx);
  if (ctx->dispatch.currentDispatch != table) __glSetCurrentDispatch(ctx, table);
  return table;
}

}  // namespace

extern "C" {

void __glZOXBeginNonTIMMO(ContextRecord* ctx, GLenum mode) {
  const DispatchTable& table = ctx->dispatch.immediateDispatch;
  (table.installed.records ? table.beginNonTIMMO : table.Begin)(mode);
}

void __glim_TavikTCLBeginTIMMO(GLenum mode) {
  ContextRecord* ctx = currentContext();
  DispatchTable* table = enter(ctx, mode);
  table ? table->Begin(mode) : __glZOXBeginNonTIMMO(ctx, mode);
}

void __glim_TavikTCLDrawArraysTIMMO(GLenum mode, GLint first, GLsizei count) {
  ContextRecord* ctx = currentContext();
  DispatchTable* table = enter(ctx, mode);
  (table ? table->DrawArrays : ctx->dispatch.immediateDispatch.drawArraysNonTIMMO)(mode, first, count);
}

void __glim_TavikTCLDrawElementsTIMMO(GLenum mode, GLsizei count, GLenum type, const void* indices) {
  ContextRecord* ctx = currentContext();
  const DispatchTable* table = enter(ctx, mode);
  (table ? table->DrawElements : ctx->dispatch.immediateDispatch.drawElementsNonTIMMO)(mode, count, type, indices);
}

// Depends on the arrays that are enabled now: they can change between primitives.
void __glim_TavikTCLArrayElementCompareTIMMOGeneral(GLint index) {
  ContextRecord* ctx = currentContext();
  const std::uint32_t format = ctx->chipContext.arrays.elementForm;
  const TimmoElementEntry entry = format < noVertexFormat ? ctx->timmo->routines.arrayElementCompare[format] : nullptr;
  if (entry && ctx->timmo->openPrimitive && hasElements(ctx->vertex.arrays, format)) return entry(index);
  __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_SUSPEND);
  ctx->dispatch.immediateDispatch.ArrayElement(index);
}
}
