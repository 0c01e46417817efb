// Calls that no recording knows, and frames that go another way than the recorded one.
#include <algorithm>
#include <utility>

#include "client/chip/immediate/entries.h"
#include "client/timmo/routines.h"

using namespace immediate;

namespace {

// What there is of an open primitive stays in the recording: a later frame that comes as far finds its vertices there.
void closeOpenRecord(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  if (timmo.dataBase != timmo.stagingArea) return;
  if (timmo.primVertexCount && timmo.vertexDwords) {
    *timmo.primControl = (*timmo.primControl & 0xFFFF) | timmo.primVertexCount << 16;
    __TavikTCLWriteNOPCmdCountTIMMO(ctx);
  }
  closePrimitiveRecord(ctx);
}

void handOverPrimitive(ContextRecord* ctx) {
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
    // Everything before the open primitive: so the run ends at its word.
    std::uint32_t* const cursor = std::exchange(timmo.checksumCursor, position);
    __TavikTCLIndirectBufferTIMMO(ctx, dwords);
    timmo.checksumCursor = cursor;
  }
  timmo.submitMark = timmo.groupStart = timmo.dataCursor;
  timmo.lastSubmitPos = timmo.checksumCursor;
  timmo.openPrimitive = nullptr;
  __TavikTCLReopenPrimitiveTIMMO(ctx, position, end, 0);
}

// By-reference mode: gathered vertices, as the chip's immediate mode takes them.
void sendGathered(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  const std::uint32_t attributes = timmo.primAttribs, size = timmo.vertexDwords;
  const std::uint32_t* vertex = timmo.combineVertexBase;
  for (; size && vertex + size <= timmo.combineVertexCursor; vertex += size) {
    CommandBuffer& commands = ctx->chipContext.commands;
    if (commands.write + 17 >= commands.hardEnd) __TavikHandleBrokenPrimitive(ctx);
    std::uint32_t* out = commands.write;
    const std::uint32_t* word = vertex + 3;
    const auto attribute = [&](std::uint32_t address, std::uint32_t count) {
      out = writeRegisters(out, address, word, count);
      word += count;
    };
    if (attributes & TIMMO_NORMAL) attribute(REG_NORMAL, 3);
    if (attributes & TIMMO_COLOR) attribute(REG_COLOR, attributes & TIMMO_COLOR_3 ? 3 : 4);
    if (attributes & TIMMO_COORDINATES) attribute(REG_TEX_COORD, 2);
    *out++ = positionHeader(3);
    commands.write = std::copy_n(vertex, 3, out);
  }
}

}  // namespace

extern "C" {

void __TavikTCLUncompleteTIMMOBuffer(ContextRecord* ctx, int type) {
  if (!ctx->timmo || !ctx->timmo->currentBuffer) return;
  TimmoState& timmo = *ctx->timmo;
  if (timmo.combineStart) return __TavikTCLUncompleteCombinedTIMMO(ctx);
  timmo.lastPrimMode = -1;
  if (timmo.mode == TIMMO_REPLAY) timmo.dataCursor = dataAddress(timmo, timmo.checksumCursor);
  __TavikTCLSetCurrentStateTIMMO(ctx);
  // A primitive that goes on outside needs the table for that.
  if (type == TIMMO_STAY && timmo.openPrimitive) type = TIMMO_SUSPEND;
  if (type == TIMMO_LEAVE || type == TIMMO_PAUSE) stopTimmo(ctx);
  if (type == TIMMO_SUSPEND) installBaseTable(ctx);
  if (type == TIMMO_SUSPEND || type == TIMMO_STAY) __glZOXSetGroupMarkerTIMMO(ctx);
  if (timmo.openPrimitive) {
    handOverPrimitive(ctx);
  } else if (const std::uint32_t dwords = dwordsBetween(timmo.submitMark, timmo.dataCursor)) {
    __TavikTCLIndirectBufferTIMMO(ctx, dwords);
    timmo.submitMark = timmo.groupStart = timmo.dataCursor;
  }
  if (type == TIMMO_PAUSE) timmo.mode = TIMMO_REPLAY;
}

void __TavikTCLUncompleteCombinedTIMMO(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  timmo.checksumCursor = std::exchange(timmo.combineStart, nullptr);
  if (!timmo.combineInBegin) {
    __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_LEAVE);
  } else {
    timmo.openPrimitive = nullptr;
    stopTimmo(ctx);
    timmo.checksumCursor = timmo.combineRecord->position;
    timmo.dataCursor = dataAddress(timmo, timmo.checksumCursor);
    if (const std::uint32_t dwords = dwordsBetween(timmo.submitMark, timmo.dataCursor))
      __TavikTCLIndirectBufferTIMMO(ctx, dwords);
    timmo.submitMark = timmo.dataCursor;
    timmo.latchesStale = true;
    __glZOXBeginNonTIMMO(ctx, timmo.combineMode);
  }
  sendGathered(ctx);
  timmo.lastSubmitPos = timmo.checksumCursor;
  timmo.groupStart = timmo.submitMark;
}

void __TavikTCLWriteCachedStateTIMMO(ContextRecord* ctx) {
  const std::uint32_t given = ctx->timmo->vertexAttribs;
  const CurrentAttributes current = ctx->attribs.current;
  const DispatchTable& gl = ctx->dispatch.immediateDispatch;
  if (given & TIMMO_NORMAL) gl.Normal3fv(current.streamNormal[0]);
  if (given & TIMMO_COLOR) gl.Color4fv(current.color);
  if (given & TIMMO_COORDINATES) gl.TexCoord4fv(current.texCoord[0]);
}
}
