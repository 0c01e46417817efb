// Reserves the end of every command buffer for packets that must fit when it is full, and renews the vertex buffer that
// belongs to it.
#include "client/context/chip/hook_routines.h"
#include "client/context/context.h"
#include "client/entry/submission/claimed_buffers.h"
#include "client/entry/submission/device_wait.h"
#include "client/entry/submission/drm_ring.h"

namespace {

// Reserves space after hardEnd: for immediate-mode entries, which check the space only after they have written, for the
// padding that closes a primitive, and for the results of running queries.
void reserveTail(ChipContext& chip) {
  constexpr std::uint32_t overrun = 88, counts = 192;
  if (chip.commands.hardEnd) chip.commands.hardEnd -= overrun + counts + 2 * chip.primitivePadCount;
}

void renew(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  QSConnection* qs = ctx->entry.qs;
  VertexBuffer& vertices = chip.commands.vertices;
  IndirectBuffer* next = claimBuffer(qs);
  if (!next) {
    const LockedWait lockedWait;  // no other buffer is free
    waitUntilCompleted(qs->connection, chip.commands.lastSubmitted);
    vertices.write = vertices.begin;
    return;
  }
  if (vertices.buffer) {
    *vertices.buffer->age = chip.commands.lastSubmitted;
    giveBackBuffer(qs, vertices.buffer);
  }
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
  reserveTail(ctx->chipContext);
}

void __TavikRenewVertexBuffer(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  const VertexBuffer& vertices = chip.commands.vertices;
  reserveTail(chip);  // in the new command buffer, even if the vertices are kept
  if (vertices.keep) return;
  if (vertices.write != vertices.begin || vertices.invalid || vertices.size != vertices.wantedSize) renew(ctx);
}
}
