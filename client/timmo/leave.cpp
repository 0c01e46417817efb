// Leaves the recording, for calls that cannot be recorded and for frames that differ from the recorded one.
#include <cstring>
#include <utility>

#include "client/context/timmo/routines.h"

namespace {

// The open primitive stays in the recording as far as it was recorded: later frames can match that part.
void closeOpenRecord(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  if (timmo.dataBase != timmo.stagingArea) return;
  if (timmo.primVertexCount && timmo.vertexDwords) {
    setVertexCount(timmo.primControl, timmo.primVertexCount);
    __TavikTCLWriteNOPCmdCountTIMMO(ctx);
  }
  closePrimitiveRecord(ctx);
}

void continueInImmediateMode(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  TimmoBuffer& buffer = *timmo.currentBuffer;
  std::uint32_t* const position = timmo.openPrimitive;
  const std::uint32_t* const end = dataAreaOf(timmo, timmo.dataCursor);
  closeOpenRecord(ctx);
  timmo.primVertexCount = 0;
  ctx->chipContext.commands.primitive = nullptr;
  ctx->dirty.inBeginEnd = 0;
  std::uint32_t* const start =
      timmo.dataBase + (dataAddress(buffer, position) - reinterpret_cast<std::uint32_t*>(buffer.dataArea.cpuAddress));
  if (timmo.dataBase == timmo.stagingArea)
    std::memcpy(dataAreaOf(timmo, start), start, 4 * std::size_t{dwordsBetween(start, timmo.dataCursor)});
  if (const std::uint32_t dwords = dwordsBetween(timmo.submitMark, start)) {
    // Submits everything before the open primitive, so the cursor must be at its first checksum.
    std::uint32_t* const cursor = std::exchange(timmo.checksumCursor, position);
    __TavikTCLIndirectBufferTIMMO(ctx, dwords);
    timmo.checksumCursor = cursor;
  }
  timmo.submitMark = timmo.groupStart = timmo.dataCursor;
  timmo.lastSubmitPos = timmo.checksumCursor;
  timmo.openPrimitive = nullptr;
  __TavikTCLReopenPrimitiveTIMMO(ctx, position, end, 0);
}

}  // namespace

extern "C" {

void __TavikTCLUncompleteTIMMOBuffer(ContextRecord* ctx, int type) {
  if (!ctx->timmo || !ctx->timmo->currentBuffer) return;
  TimmoState& timmo = *ctx->timmo;
  if (timmo.combineStart) return __TavikTCLUncompleteCombinedTIMMO(ctx, type);
  timmo.lastPrimMode = -1;
  if (timmo.mode == TIMMO_REPLAY) timmo.dataCursor = dataAddress(timmo, timmo.checksumCursor);
  // An open primitive continues in the immediate table.
  if (type == TIMMO_STAY && timmo.openPrimitive) type = TIMMO_SUSPEND;
  if (type == TIMMO_LEAVE || type == TIMMO_PAUSE) stopTimmo(ctx);
  if (type == TIMMO_SUSPEND) installBaseTable(ctx);
  if (timmo.openPrimitive) {
    continueInImmediateMode(ctx);
  } else if (const std::uint32_t dwords = dwordsBetween(timmo.submitMark, timmo.dataCursor)) {
    __TavikTCLIndirectBufferTIMMO(ctx, dwords);
    timmo.submitMark = timmo.groupStart = timmo.dataCursor;
  }
  if (type == TIMMO_PAUSE) timmo.mode = TIMMO_REPLAY;
}
}
