#include "client/timmo/combine.h"

#include <algorithm>
#include <utility>

namespace {

// Collects a call. False: the recorded call at this position has neither the same values nor the same pointer, or the
// area is full.
bool take(TimmoState& timmo, std::uint32_t word, std::uint32_t place, std::uint32_t vertices) {
  TimmoCombine::Area& area = *timmo.combineArea;
  const std::uint32_t* const recorded = timmo.combineStart + timmo.combineWords;
  const bool same = *recorded == word || (place && isCallWord(*recorded) && shadowWord(timmo, recorded) == place);
  if (!same || timmo.combineWords == std::size(area.words) ||
      (timmo.combineVertices + vertices) * timmo.vertexDwords > std::size(area.vertices))
    return false;
  timmo.combineVertices += vertices;
  area.words[timmo.combineWords++] = {word, timmo.combineVertices};
  return true;
}

void widenBoxAt(const TimmoBuffer& buffer, const std::uint32_t* position, const std::uint32_t* vertices,
                std::uint32_t count, TimmoFormat format) {
  BoxRecord* const box = closedBoxAt(buffer, position);
  for (; box && count; count--, vertices += format.vertexDwords()) {
    float point[3] = {};
    std::memcpy(point, vertices, format.attributes() & TIMMO_POSITION_2 ? 8 : 12);
    widenBox(box, point[0], point[1], point[2]);
  }
}

}  // namespace

bool collectAttribute(ContextRecord* ctx, const TimmoCall& call, std::uint32_t word, std::uint32_t place) {
  TimmoState& timmo = *ctx->timmo;
  if (fitsRecorded(timmo, call) && take(timmo, word, place, 0)) return true;
  drawOutside(ctx);
  return false;
}

std::uint32_t* collectVertex(ContextRecord* ctx, std::uint32_t flag, std::uint32_t word, std::uint32_t place) {
  TimmoState& timmo = *ctx->timmo;
  const std::uint32_t dwords = timmo.combineVertices * timmo.vertexDwords;
  if ((timmo.primAttribs & TIMMO_POSITION) == flag && take(timmo, word, place, 1))
    return timmo.combineArea->vertices + dwords;
  drawOutside(ctx);
  return nullptr;
}

extern "C" {

// The cursor is at the changed call. 0: the primitive cannot be overwritten.
int __TavikTCLStartCombineTIMMO(ContextRecord* ctx, std::uint32_t place) {
  TimmoState& timmo = *ctx->timmo;
  const TimmoBuffer& buffer = *timmo.currentBuffer;
  if (!buffer.shadowBase || timmo.primitiveCursor == buffer.records) return 0;
  const PrimitiveRecord& record = timmo.primitiveCursor[-1];
  const TimmoFormat format{record.format};
  if (shadowWord(timmo, timmo.checksumCursor) != place || !format.word || record.position != timmo.openPrimitive ||
      *record.position == TIMMO_BREAK)
    return 0;
  if (!timmo.combineArea)
    timmo.combineArea = static_cast<TimmoCombine::Area*>(ctx->imports.calloc(1, sizeof(TimmoCombine::Area)));
  if (!timmo.combineArea) return 0;
  timmo.vertexDwords = format.vertexDwords();
  timmo.primAttribs = format.attributes();
  timmo.constAttribs = 0;
  std::uint32_t constants = format.constantDwords();
  if (format.constantNormal()) timmo.constAttribs |= TIMMO_NORMAL, constants -= 3;
  if (format.constantColor()) timmo.constAttribs |= TIMMO_COLOR, constants -= 4;
  if (constants) timmo.constAttribs |= TIMMO_COORDINATES;
  timmo.combineStart = timmo.checksumCursor;
  timmo.combineWords = timmo.combineVertices = 0;
  return 1;
}

// Called at glEnd: overwrites the recorded primitive. 0: that one ends elsewhere.
int __TavikTCLFinishCombineTIMMO(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  const TimmoBuffer& buffer = *timmo.currentBuffer;
  const PrimitiveRecord& record = timmo.primitiveCursor[-1];
  const TimmoFormat format{record.format};
  std::uint32_t *const start = timmo.combineStart, *const end = start + timmo.combineWords;
  const bool ends =
      *end == TIMMO_END || *end == TIMMO_CONTINUED || (*end == TIMMO_GROUP && boxAt(buffer, end)->word == TIMMO_END);
  std::uint32_t* const vertices = dataAddress(buffer, start);  // address of the next vertex
  const std::uint32_t before = dwordsBetween(__TavikTCLFindVertexDataTIMMO(buffer, record), vertices);
  const std::uint32_t dwords = timmo.combineVertices * format.vertexDwords();
  if (!ends || before + dwords != record.vertexCount * format.vertexDwords()) return 0;
  waitForLastFrame(ctx);
  const TimmoCombine::Area& area = *timmo.combineArea;
  std::memcpy(vertices, area.vertices, 4 * std::size_t{dwords});
  for (std::uint32_t i = 0; i < timmo.combineWords; i++) {
    start[i] = area.words[i].word;
    std::uint32_t* const behind = vertices + area.words[i].vertices * format.vertexDwords();
    if (start + i + 1 < end) addressSlot(buffer, start + i + 1) = reinterpret_cast<std::uintptr_t>(behind);
  }
  widenBoxAt(buffer, start, area.vertices, timmo.combineVertices, format);
  timmo.checksumCursor = end;
  timmo.combineStart = nullptr;
  timmo.resyncCount--;
  return 1;
}

void __TavikTCLUncompleteCombinedTIMMO(ContextRecord* ctx, int type) {
  TimmoState& timmo = *ctx->timmo;
  timmo.combineStart = nullptr;
  const TimmoFormat format{timmo.primitiveCursor[-1].format};
  __TavikTCLUncompleteTIMMOBuffer(ctx, type);  // the part of the primitive that matched
  sendVertices(ctx, timmo.combineArea->vertices, timmo.combineVertices, format);
}

std::uint32_t* __TavikTCLFindVertexDataTIMMO(const TimmoBuffer& buffer, const PrimitiveRecord& record) {
  const std::uint32_t* const position = record.position;
  if (position > buffer.checksumBase && position[-1] == TIMMO_CONTINUED) return dataAddress(buffer, position);
  return dataAddress(buffer, position + 1) + TimmoFormat{record.format}.constantDwords();
}
}
