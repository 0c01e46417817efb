// The end of every command buffer, which belongs to primitives that must still be closed, and the vertex buffer beside
// it.
#include "client/context/context.h"
#include "client/entry/drm_ring.h"
#include "client/entry/qs_connection.h"

namespace {

// Immediate-mode writers write first and look for the end afterwards, each primitive is closed by the pads, and queries
// that run leave their counts.
void keepTail(ChipContext& chip) {
  constexpr std::uint32_t overrun = 88, counts = 192;
  if (chip.commands.hardEnd) chip.commands.hardEnd -= overrun + counts + 2 * chip.primitivePadCount;
}

// Gives the written buffer to the chip until it has drawn what is submitted.
void release(IndirectBuffer* buffer, Stamp age) {
  if (!buffer) return;
  *buffer->age = age;
  __atomic_store_n(buffer->owner, 0, __ATOMIC_RELEASE);
}

void renew(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  QSConnection* qs = ctx->entry.qs;
  VertexBuffer& vertices = chip.commands.vertices;
  IndirectBuffer* next = tarnex_DRMPoll(qs->connection, qs->clientId);
  if (!next) {
    waitUntilCompleted(qs->connection, chip.commands.lastSubmitted);
    vertices.write = vertices.begin;
    return;
  }
  release(vertices.buffer, chip.commands.lastSubmitted);
  vertices.buffer = next;
  vertices.begin = vertices.write = next->address;
  vertices.end = next->address + next->size / 4;
  vertices.size = next->size;
  vertices.chipAddress = next->chipAddress;
  vertices.invalid = false;
}

}  // namespace

extern "C" {

void __TavikReserveBufferTail(ContextRecord* ctx) {
  VertexBuffer& vertices = ctx->chipContext.commands.vertices;
  vertices.largestSize = 0x40000;
  vertices.wantedSize = 0x4000;
  ctx->imports.allocVertexBuffer(ctx);
  keepTail(ctx->chipContext);
}

void __TavikRenewVertexBuffer(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  const VertexBuffer& vertices = chip.commands.vertices;
  keepTail(chip);  // of the new command buffer, whatever becomes of the vertices
  if (vertices.keep) return;
  if (vertices.write != vertices.begin || vertices.invalid || vertices.size != vertices.wantedSize) renew(ctx);
}
}
