// Submits recorded data: five dwords for a run of any length. If a run starts or ends inside a merged draw, that part
// of the draw gets its own packets.
#include <algorithm>
#include <cstring>

#include "client/context/chip/packets.h"
#include "client/context/chip/z_fill_pass.h"
#include "client/context/timmo/routines.h"

namespace {

std::uint32_t* copy(std::uint32_t* out, const std::uint32_t* words, std::uint32_t count) {
  return std::copy_n(words, count, out);
}

bool followsContinued(const TimmoBuffer& buffer, const std::uint32_t* position) {
  return position > buffer.checksumBase && position[-1] == TIMMO_CONTINUED;
}

// Several primitives that were merged into one draw: the first one has the packets, and all vertices are contiguous.
struct MergedDraw {
  const std::uint32_t *packets, *constants, *vertices;
  TimmoFormat format;
};

MergedDraw mergedDrawAt(ContextRecord* ctx, const std::uint32_t* position) {
  const TimmoState& timmo = *ctx->timmo;
  const TimmoBuffer& buffer = *timmo.currentBuffer;
  const PrimitiveRecord* first = __TavikTCLFindPrimitiveRecordTIMMO(ctx, position);
  while (first && first > buffer.records && followsContinued(buffer, first->position)) first--;
  if (!first) return {};
  const std::uint32_t* const constants = dataAddress(buffer, first->position + 1);
  const TimmoFormat format{constants[-4]};
  return {dataAddress(buffer, first->position), constants, constants + format.constantDwords(), format};
}

// Draws the vertices between two addresses, with a copy of the recorded packets that has another start and count.
void drawPart(ContextRecord* ctx, const MergedDraw& draw, const std::uint32_t* from, const std::uint32_t* to) {
  from = std::max(from, draw.vertices);
  const std::uint32_t size = draw.format.vertexDwords(), count = size ? dwordsBetween(from, to) / size : 0;
  const std::uint32_t dwords = dwordsBetween(draw.packets, draw.constants - 1);
  if (!count || !dwords) return;
  PacketWriter out(ctx, dwords);
  if (!out) return;
  std::uint32_t* const packets = out.position();
  out.at(copy(packets, draw.packets, dwords));
  std::uint32_t* const control = packets + dwords - 1;
  setVertexCount(control, count);
  const std::uint32_t skipped = 4 * dwordsBetween(draw.vertices, from);
  std::uint32_t* packet = packets;
  while (packet < control && (packet[0] & 0xFFFF) != REG_STREAMS >> 2) packet += packetDwords(packet[0]);
  if (packet >= control) return;
  const std::uint32_t streams = packet[1] & 31;
  std::uint32_t* pair = packet + 2;
  for (std::uint32_t i = 0; i < streams; i += 2) {
    const std::uint32_t sizes = *pair++;
    // Constants have no stride, and keep their addresses.
    if (sizes >> 8 & 0x7F) pair[0] += skipped;
    pair++;
    if (i + 1 < streams && sizes >> 24 & 0x7F) pair[0] += skipped;
    pair += i + 1 < streams;
  }
}

void submitPlain(ContextRecord* ctx, const std::uint32_t* from, std::uint32_t dwords) {
  const TimmoState& timmo = *ctx->timmo;
  __TavikTCLSubmitRunTIMMO(ctx, 4 * static_cast<std::uint32_t>(from - timmo.dataBase), dwords);
}

}  // namespace

extern "C" {

PrimitiveRecord* __TavikTCLFindPrimitiveRecordTIMMO(ContextRecord* ctx, const std::uint32_t* position) {
  const TimmoState& timmo = *ctx->timmo;
  const auto holds = [&](const TimmoBuffer& buffer) {
    return position >= buffer.checksumBase &&
           position <= (buffer.checksumEnd ? buffer.checksumEnd : timmo.checksumCursor);
  };
  const TimmoBuffer* buffer = timmo.currentBuffer;
  while (buffer && !holds(*buffer)) buffer = buffer->previous;
  if (!buffer) return nullptr;
  // An open primitive that is being recorded has a record, which is not counted yet.
  const bool open = timmo.openPrimitive && buffer == timmo.currentBuffer && timmo.dataBase == timmo.stagingArea;
  PrimitiveRecord* const end = buffer->records + buffer->recordCount + open;
  PrimitiveRecord* const behind =
      std::upper_bound(buffer->records, end, position,
                       [](const std::uint32_t* at, const PrimitiveRecord& record) { return at < record.position; });
  return behind == buffer->records ? nullptr : behind - 1;
}

// Chip bug: blocks of 254 and 255 dwords fail if they are not aligned to 128 bytes. Their first packets are copied to
// the command buffer instead.
void __TavikTCLSubmitRunTIMMO(ContextRecord* ctx, std::uint32_t offset, std::uint32_t dwords) {
  TimmoState& timmo = *ctx->timmo;
  if (!dwords) return;
  const CachedVertexBuffer& area = timmo.currentBuffer->dataArea;
  const std::uint32_t* source = timmo.dataBase + offset / 4;
  const bool faulty = (dwords == 254 || dwords == 255) && (area.chipAddress + offset) % 128;
  PacketWriter out(ctx, innerBufferDwords + (faulty ? dwords : 0));
  if (!out) return;
  while (faulty && dwords > 253) {
    const std::uint32_t whole = std::min(packetDwords(*source), dwords);
    out.at(copy(out.position(), source, whole));
    source += whole;
    offset += 4 * whole;
    dwords -= whole;
  }
  if (!dwords) return;
  out.at(writeInnerBuffer(out.position(), area.chipAddress + offset, dwords, area.cpuAddress + offset));
}

void __TavikTCLSubmitSplitTIMMO(ContextRecord* ctx, std::uint32_t offset, std::uint32_t dwords) {
  const TimmoState& timmo = *ctx->timmo;
  const TimmoBuffer& buffer = *timmo.currentBuffer;
  const std::uint32_t* from = dataAreaOf(timmo, timmo.dataBase + offset / 4);
  const std::uint32_t* end = from + dwords;
  if (followsContinued(buffer, timmo.lastSubmitPos)) {
    // The rest of the draw that the last run has begun.
    const std::uint32_t* next = timmo.lastSubmitPos + 1;
    const auto ends = [&](const std::uint32_t* word) {
      return *word == TIMMO_STREAM_END || *word == TIMMO_NEXT_BUFFER ||
             (isPrimitiveWord(*word) && !followsContinued(buffer, word));
    };
    while (next < timmo.checksumCursor && !ends(next)) next++;
    const std::uint32_t* const behind = next < timmo.checksumCursor ? dataAddress(buffer, next) : end;
    if (const MergedDraw draw = mergedDrawAt(ctx, timmo.lastSubmitPos); draw.packets) drawPart(ctx, draw, from, behind);
    from = behind;
  }
  if (from >= end) return;
  const std::uint32_t* const base = dataAreaOf(timmo, timmo.dataBase);
  const auto submit = [&](const std::uint32_t* to) {
    submitPlain(ctx, timmo.dataBase + (from - base), dwordsBetween(from, to));
  };
  const MergedDraw last =
      followsContinued(buffer, timmo.checksumCursor) ? mergedDrawAt(ctx, timmo.checksumCursor - 1) : MergedDraw{};
  if (!last.packets) return submit(end);
  submit(last.packets);
  drawPart(ctx, last, std::max(from, last.vertices), end);
}

void __TavikTCLIndirectBufferTIMMO(ContextRecord* ctx, std::uint32_t dwords) {
  TimmoState& timmo = *ctx->timmo;
  const TimmoBuffer& buffer = *timmo.currentBuffer;
  timmo.replayedDwords += dwords;
  timmo.submittedDwords += dwords - 5;
  timmo.lastEnd = nullptr;
  __TavikAbortZFillPassBatching(ctx);
  // The recorded data sets the stream registers.
  ctx->chipContext.path.inlineStreamsPending = ctx->chipContext.path.arrayStreamsPending = true;
  if (timmo.dataBase == timmo.stagingArea)
    std::memcpy(dataAreaOf(timmo, timmo.submitMark), timmo.submitMark, 4 * std::size_t{dwords});
  const auto offset = 4 * static_cast<std::uint32_t>(timmo.submitMark - timmo.dataBase);
  const bool split = followsContinued(buffer, timmo.lastSubmitPos) || followsContinued(buffer, timmo.checksumCursor);
  if (split)
    __TavikTCLSubmitSplitTIMMO(ctx, offset, dwords);
  else
    __TavikTCLSubmitRunTIMMO(ctx, offset, dwords);
  timmo.lastSubmitPos = timmo.checksumCursor;
}

void __TavikTCLSendTIMMOBuffer(ContextRecord* ctx) {
  if (!ctx->timmo || !ctx->timmo->currentBuffer) return;
  TimmoState& timmo = *ctx->timmo;
  if (timmo.mode == TIMMO_REPLAY) timmo.dataCursor = dataAddress(timmo, timmo.checksumCursor);
  const std::uint32_t dwords = dwordsBetween(timmo.submitMark, timmo.dataCursor);
  if (!dwords) return;
  __TavikTCLIndirectBufferTIMMO(ctx, dwords);
  timmo.submitMark = timmo.groupStart = timmo.dataCursor;
}
}
