#include "client/chip/lists/list_draws.h"

#include "client/chip/arrays/vertex_feed.h"
#include "client/context/context.h"

namespace {

bool chipDraws(const ContextRecord* ctx) {
  return !ctx->path.softwareTransform && ctx->dispatch.immediateDispatch.installed.vertices == VertexEntries::chip;
}

}  // namespace

bool prepareListDraw(ContextRecord* ctx, VertexFeed feed, GLenum mode) {
  if (ctx->dirty.inBeginEnd || !chipDraws(ctx)) return false;
  if (!validateDraw(ctx, mode, feed, [ctx] { return chipDraws(ctx); })) return false;
  // Only glBegin handles edge flags and PN triangles.
  const TransformPath& path = ctx->chipContext.path;
  return mode < GL_TRIANGLES || !(path.pnTessellation || (path.polygonNotFilled && !ctx->attribs.current.edgeFlag));
}

void replayList(ContextRecord* ctx, const PackedVertexBlock& block, std::uint32_t first, std::uint32_t count) {
  if (block.draws < 2)
    (block.indices ? __glZOXProcessFastDrawElements : __glZOXProcessFastDrawArrays)(ctx, &block);
  else
    (block.indices ? __glZOXProcessFastMultiDrawElements : __glZOXProcessFastMultiDrawArrays)(ctx, &block, first,
                                                                                              count);
}

void installListDraws(ContextRecord* ctx, bool chip) {
  if (ctx->chipContext.path.replayInstalled == chip) return;
  ctx->chipContext.path.replayInstalled = chip;
  ctx->lists.draws =
      chip ? FastDrawProcs{__TavikTCLProcessFastDrawArrays,       __TavikTCLProcessFastMultiDrawArrays,
                           __TavikTCLProcessFastDrawElements,     __TavikTCLProcessFastMultiDrawElements,
                           __TavikTCLProcessIndirectDrawArrays,   __TavikTCLProcessIndirectMultiDrawArrays,
                           __TavikTCLProcessIndirectDrawElements, __TavikTCLProcessIndirectMultiDrawElements}
           : FastDrawProcs{};
}
