// glBegin, glEnd and glFinish while a frame is recorded. Consecutive points, lines, triangles or quads with the same
// vertex format are merged into one draw.
#include <algorithm>
#include <cstring>

#include "client/context/chip/packets.h"
#include "client/context/chip/primitives.h"
#include "client/context/state/errors.h"
#include "client/context/timmo/routines.h"

namespace {

constexpr std::uint32_t largestDraw = 0xFFFB, largestPacket = 0x3FFE;

// A strip or fan with a single element is drawn as a line or triangle, which can be merged.
GLenum simplestMode(GLenum mode, std::uint32_t count) {
  if (mode == GL_LINE_STRIP && count == 2) return GL_LINES;
  if ((mode == GL_TRIANGLE_STRIP || mode == GL_TRIANGLE_FAN) && count == 3) return GL_TRIANGLES;
  return mode;
}

bool isSeparate(GLenum mode) {
  return mode == GL_POINTS || mode == GL_LINES || mode == GL_TRIANGLES || mode == GL_QUADS;
}

// Draws with constant attributes are not merged: the constants can differ in a later frame.
bool mayMerge(const TimmoState& timmo, GLenum mode, std::uint32_t count) {
  if (static_cast<std::int32_t>(mode) != timmo.lastPrimMode || !timmo.lastEnd ||
      timmo.openPrimitive != timmo.lastEnd + 1 || !count || !isSeparate(mode))
    return false;
  const TimmoFormat last{timmo.lastPrimControl[-2]}, now{timmo.vertexFormat};
  return last.attributes() == now.attributes() && !last.constantDwords() && !now.constantDwords() &&
         last.inputs() == now.inputs() && count + (*timmo.lastPrimControl >> 16) <= largestDraw &&
         dwordsBetween(timmo.lastPrimPacket + 1, timmo.dataCursor) <= largestPacket;
}

// Appends the vertices to those of the previous primitive, over the packets in between.
void merge(ContextRecord* ctx, GLenum mode, std::uint32_t count) {
  TimmoState& timmo = *ctx->timmo;
  const std::uint32_t dwords = count * timmo.vertexDwords;
  const std::uint32_t* const vertices = timmo.dataCursor - dwords;
  const std::uint32_t gap = dwordsBetween(timmo.primVertexStart, vertices);
  std::uintptr_t* slot = &addressSlot(*timmo.currentBuffer, timmo.openPrimitive);
  slot[1] = slot[0];
  for (slot += 2; slot < timmo.addressCursor; slot++) *slot -= 4 * std::uintptr_t{gap};
  std::memmove(timmo.primVertexStart, vertices, 4 * std::size_t{dwords});
  timmo.dataCursor -= gap;
  timmo.primVertexCount += *timmo.lastPrimControl >> 16;
  timmo.primControl = timmo.lastPrimControl;
  timmo.primPacket = timmo.lastPrimPacket;
  *timmo.primControl = (*timmo.primControl & ~15u) | __TavikTCLprimToHwTable[mode];
  *timmo.lastEnd = TIMMO_CONTINUED;
  timmo.openPrimitive[1] = TIMMO_MERGED_STATE;
}

void closeDraw(ContextRecord* ctx, GLenum mode) {
  TimmoState& timmo = *ctx->timmo;
  const std::uint32_t count = timmo.primVertexCount;
  if (!count) return;
  if (count < MinCountTable[mode]) {
    timmo.primControl[-1] = packetNop;
    timmo.lastPrimMode = -1;
  } else {
    const std::uint32_t whole = wholeVertices(mode, count);
    if (whole != count) timmo.lastPrimMode = -1;
    setVertexCount(timmo.primControl, whole);
  }
  __TavikTCLWriteNOPCmdCountTIMMO(ctx);
}

}  // namespace

void closePrimitiveRecord(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  PrimitiveRecord& record = *timmo.primitiveCursor;
  record.format = timmo.vertexDwords ? timmo.vertexFormat : 0;
  nextPrimitiveRecord(timmo);
}

bool openRecorded(ContextRecord* ctx, GLenum mode) {
  constexpr std::uint32_t primitiveRoom = 1024;  // its packets then need no further check
  if (!__TavikTCLBufferCheckInsertTIMMO(ctx, primitiveRoom)) return false;
  TimmoState& timmo = *ctx->timmo;
  __TavikUpdateDeferredState(ctx);
  ctx->vertex.cache.primitive = mode;
  timmo.primAttribs = timmo.constAttribs = timmo.vertexDwords = timmo.vertexAttribs = timmo.primVertexCount = 0;
  timmo.openPrimitive = timmo.checksumCursor;
  timmo.latchesStale = true;
  *timmo.primitiveCursor = {.mode = mode, .position = timmo.openPrimitive};
  appendWord(timmo, mode | (timmo.lastPrimMode < 0 ? std::uint32_t{TIMMO_NEW_STATE} : 0));
  appendWord(timmo, currentStateWord(ctx));
  ctx->dirty.inBeginEnd = 1;
  return true;
}

void closeRecorded(ContextRecord* ctx) {
  ctx->dirty.inBeginEnd = 0;
  TimmoState& timmo = *ctx->timmo;
  const std::uint32_t count = timmo.primVertexCount;
  const bool part = *timmo.openPrimitive == TIMMO_BREAK;
  const GLenum mode = part ? ctx->vertex.cache.primitive : simplestMode(ctx->vertex.cache.primitive, count);
  const bool merged = !part && mayMerge(timmo, mode, count);
  if (merged) merge(ctx, mode, count);
  timmo.lastEnd = count && !part ? timmo.checksumCursor : nullptr;
  timmo.lastPrimControl = timmo.primControl;
  timmo.lastPrimPacket = timmo.primPacket;
  timmo.lastPrimMode = part ? -1 : static_cast<std::int32_t>(mode);
  closeDraw(ctx, mode);
  timmo.primVertexCount = 0;
  closePrimitiveRecord(ctx);
  timmo.openPrimitive = nullptr;
  if (timmo.boxValid && dwordsBetween(timmo.groupStart, timmo.dataCursor) >= timmo.groupDwords)
    __glZOXInitBBoxTIMMO(ctx, TIMMO_END);
  else
    appendWord(timmo, TIMMO_END);
}

extern "C" {

void __glim_TavikTCLBeginInsertTIMMO(GLenum mode) {
  ContextRecord* ctx = currentContext();
  if (ctx->dirty.inBeginEnd) return __glSetError(GL_INVALID_OPERATION);
  if (mode > GL_POLYGON) return __glSetError(GL_INVALID_ENUM);
  if (!prepareRecorded(ctx, mode) || !openRecorded(ctx, mode)) ctx->dispatch.immediateDispatch.Begin(mode);
}

void __glim_TavikTCLEndInsertTIMMO() {
  ContextRecord* ctx = currentContext();
  ctx->dirty.inBeginEnd ? closeRecorded(ctx) : __glSetError(GL_INVALID_OPERATION);
}

void __glim_TavikTCLFinishInsertTIMMO() {
  ContextRecord* ctx = currentContext();
  if (ctx->dirty.inBeginEnd) return __glSetError(GL_INVALID_OPERATION);
  __TavikTCLSendTIMMOBuffer(ctx);
  ctx->procs.finish(ctx);
}
}
