// Draws blocks that are stored as packets in chip memory: the command buffer only refers to them.
#include "client/chip/arrays/vertex_feed.h"
#include "client/chip/immediate/entries.h"
#include "client/chip/lists/list_draws.h"
#include "client/chip/lists/packet_buffers.h"
#include "client/context/chip/z_fill_pass.h"
#include "client/context/dlist/name_space.h"
#include "client/shaders/vertex_programs/vertex_shader.h"

namespace {

constexpr std::uint32_t longestInner = 0x7FFFFF;  // dwords

std::uint32_t* nextPacket(std::uint32_t* packet) { return packet + packetDwords(*packet); }

bool drawPackets(ContextRecord* ctx, const PackedVertexBlock& block, GLenum mode, std::uint32_t first,
                 std::uint32_t count);

void drawAll(ContextRecord* ctx, const PackedVertexBlock& block, std::uint32_t first, std::uint32_t count) {
  const std::uint32_t end = first + count;
  for (std::uint32_t next; first < end; first = next) {
    const GLenum mode = block.primitive(first).mode;
    for (next = first + 1; next < end && block.primitive(next).mode == mode;) ++next;
    if (!drawPackets(ctx, block, mode, first, next - first) && !drawListInline(ctx, block, first, next - first))
      replayList(ctx, block, first, next - first);
  }
}

}  // namespace

extern "C" {

// Returns the last packet that starts at or before `limit`. Data can look like headers, so the packets are walked from
// the start.
std::uint32_t* __TavikTCLFindPacketBoundary(std::uint32_t* start, const std::uint32_t* limit) {
  while (nextPacket(start) <= limit) start = nextPacket(start);
  return start;
}

void __TavikTCLEmitIndirectBuffer(ContextRecord* ctx, std::uint32_t address, std::uint32_t dwords,
                                  std::uint32_t* packets) {
  while (dwords) {
    std::uint32_t part = dwords;
    if (part > longestInner)
      part = static_cast<std::uint32_t>(__TavikTCLFindPacketBoundary(packets, packets + longestInner) - packets);
    PacketWriter out(ctx, innerBufferDwords);
    if (!out) return;
    out.at(writeInnerBuffer(out.position(), address, part, packets));
    address += 4 * part;
    dwords -= part;
    if (packets) packets += part;
  }
}
}

namespace {

bool drawPackets(ContextRecord* ctx, const PackedVertexBlock& block, GLenum mode, std::uint32_t first,
                 std::uint32_t count) {
  if (!prepareListDraw(ctx, FEED_INLINE, mode) || !block.buffer) return false;
  // A vertex program may use the latches that the packets write for other attributes.
  if (shaderState(ctx).foreignLatches) return false;
  loadVertexFeed(ctx, FEED_INLINE);
  prepareEmulation(ctx, mode);
  __TavikUpdateDeferredState(ctx);
  __TavikAbortZFillPassBatching(ctx);
  const CachedVertexBuffer& buffer = block.buffer->buffer;
  const auto [offset, bytes] = packetsOf(block, first, count);
  if (!reserve(ctx, innerBufferDwords)) return false;
  ctx->imports.stampSurface(ctx, buffer.heap->surface, ctx->chipContext.commands.tracker);
  auto* const packets = buffer.cpuAddress ? reinterpret_cast<std::uint32_t*>(buffer.cpuAddress + offset) : nullptr;
  __TavikTCLEmitIndirectBuffer(ctx, buffer.chipAddress + offset, bytes / 4, packets);
  return true;
}

}  // namespace

extern "C" {

void __TavikTCLProcessIndirectDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block) {
  drawAll(ctx, *block, 0, 1);
}
void __TavikTCLProcessIndirectDrawElements(ContextRecord* ctx, const PackedVertexBlock* block) {
  drawAll(ctx, *block, 0, 1);
}
void __TavikTCLProcessIndirectMultiDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                              std::uint32_t count) {
  drawAll(ctx, *block, first, count);
}
void __TavikTCLProcessIndirectMultiDrawElements(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                                std::uint32_t count) {
  drawAll(ctx, *block, first, count);
}
}
