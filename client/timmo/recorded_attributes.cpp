// The current colour, normal and texture coordinates after calls that replay has matched: their values lie in the
// recording, as packets of their own or in the vertices behind them.
#include <algorithm>
#include <cstring>

#include "client/context/chip/packets.h"
#include "client/context/timmo/routines.h"

namespace {

constexpr std::uint32_t colorBytes = registerHeader(0x249C), colorFloats3 = registerHeader(0x2460, 3),
                        colorFloats4 = registerHeader(0x2460, 4), normalFloats = registerHeader(0x2310, 3);
constexpr std::uint32_t coordinates(std::uint32_t count) { return registerHeader(0x23A0, count); }

void setColor(CurrentAttributes& current, const std::uint32_t* words, int count) {
  current.color[3] = 1;
  std::memcpy(current.color, words, 4 * static_cast<std::size_t>(count));
}
void setCoordinates(CurrentAttributes& current, const std::uint32_t* words, int count) {
  current.texCoord[0][2] = 0;
  current.texCoord[0][3] = 1;
  std::memcpy(current.texCoord[0], words, 4 * static_cast<std::size_t>(count));
}

// False: the call was recorded between glBegin and glEnd, where it has no packet.
bool takePacket(CurrentAttributes& current, const std::uint32_t* packet) {
  switch (packet[0]) {
    case normalFloats:
      std::memcpy(current.streamNormal[0], packet + 1, 12);
      return true;
    case colorBytes:
      for (int i = 0; i < 4; i++)
        current.color[i] = static_cast<float>(packet[1] >> 8 * i & 0xFF) * std::bit_cast<float>(0x3B808081);
      return true;
    case colorFloats3:
    case colorFloats4:
      setColor(current, packet + 1, packet[0] == colorFloats3 ? 3 : 4);
      return true;
    case coordinates(2):
    case coordinates(3):
    case coordinates(4):
      setCoordinates(current, packet + 1, static_cast<int>(packet[0] >> 16) + 1);
      return true;
    default:
      return false;
  }
}

void take(ContextRecord* ctx, std::uint32_t*& pending, std::uint32_t*& deferred) {
  if (!pending) return;
  TimmoState& timmo = *ctx->timmo;
  const std::uint32_t* const data = dataAddress(timmo, pending);
  const PrimitiveRecord* record = __TavikTCLFindPrimitiveRecordTIMMO(ctx, pending);
  // Words of a vertex may look like a packet: only the records tell.
  const std::uint32_t* word = record ? record->position : pending;
  while (word < pending && *word != TIMMO_END && *word != TIMMO_CONTINUED && *word != TIMMO_GROUP) word++;
  if (record && word == pending) {
    __TavikTCLTakeRecordedAttributesTIMMO(ctx, record, data);
    timmo.latchesStale = true;
  } else {
    takePacket(ctx->attribs.current, data);
  }
  deferred = nullptr;
  pending = nullptr;
}

}  // namespace

extern "C" {

void __TavikTCLSetCurrentStateTIMMO(ContextRecord* ctx) {
  TimmoState& timmo = *ctx->timmo;
  CurrentAttributes& current = ctx->attribs.current;
  take(ctx, timmo.pendingNormal, current.lastNormalPacket);
  take(ctx, timmo.pendingColor, current.lastColorPacket);
  take(ctx, timmo.pendingTexCoord, current.lastTexCoordPacket[0]);
}

PrimitiveRecord* __TavikTCLFindPrimitiveRecordTIMMO(ContextRecord* ctx, const std::uint32_t* position) {
  const TimmoState& timmo = *ctx->timmo;
  const auto holds = [&](const TimmoBuffer& buffer) {
    return position >= buffer.checksumBase &&
           position <= (buffer.checksumEnd ? buffer.checksumEnd : timmo.checksumCursor);
  };
  const TimmoBuffer* buffer = timmo.currentBuffer;
  while (buffer && !holds(*buffer)) buffer = buffer->previous;
  if (!buffer) return nullptr;
  // An open one that is being recorded has a record, but does not count yet.
  const bool open = timmo.openPrimitive && buffer == timmo.currentBuffer && timmo.dataBase == timmo.stagingArea;
  PrimitiveRecord* const end = buffer->records + buffer->recordCount + open;
  PrimitiveRecord* const behind =
      std::upper_bound(buffer->records, end, position,
                       [](const std::uint32_t* at, const PrimitiveRecord& record) { return at < record.position; });
  return behind == buffer->records ? nullptr : behind - 1;
}

void __TavikTCLTakeRecordedAttributesTIMMO(ContextRecord* ctx, const PrimitiveRecord* record,
                                           const std::uint32_t* data) {
  const TimmoState& timmo = *ctx->timmo;
  const TimmoBuffer* buffer = timmo.currentBuffer;
  const TimmoFormat format{record->format};
  CurrentAttributes& current = ctx->attribs.current;
  const bool merged = record->position > buffer->checksumBase && record->position[-1] == TIMMO_CONTINUED;
  const std::uint32_t* const start = merged ? dataAddress(*buffer, record->position)
                                            : dataAddress(*buffer, record->position + 1) + format.constantDwords();
  const std::uint32_t size = format.vertexDwords(), attributes = format.attributes();
  const std::uint32_t* const end = start + std::size_t{size} * record->vertexCount;
  // The record has what was current at the primitive's end: for calls behind the last vertex, and for attributes that
  // no vertex carries.
  const bool inVertices = size && data >= start && data < end;
  const std::uint32_t* word = data + (attributes & TIMMO_POSITION_2 ? 2 : attributes & TIMMO_POSITION_3 ? 3 : 4);
  if (inVertices && attributes & TIMMO_NORMAL) {
    if (timmo.pendingNormal) std::memcpy(current.streamNormal[0], word, 12);
    word += 3;
  } else if (timmo.pendingNormal) {
    std::memcpy(current.streamNormal[0], record->normal, 12);
  }
  if (inVertices && attributes & TIMMO_COLOR) {
    const int count = attributes & TIMMO_COLOR_3 ? 3 : 4;
    if (timmo.pendingColor) setColor(current, word, count);
    word += count;
  } else if (timmo.pendingColor) {
    std::memcpy(current.color, record->color, 16);
  }
  if (!timmo.pendingTexCoord) return;
  if (inVertices && attributes & TIMMO_COORDINATES)
    setCoordinates(current, word, attributes & TIMMO_COORDINATES_2 ? 2 : attributes & TIMMO_COORDINATES_3 ? 3 : 4);
  else
    std::memcpy(current.texCoord[0], record->texCoord, 16);
}
}
