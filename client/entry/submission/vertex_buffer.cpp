// Memory for vertices that are drawn once: an indirect buffer of its own, separate from the command buffer.
#include <algorithm>

#include "client/context/context.h"
#include "client/entry/submission/claimed_buffers.h"

static std::size_t roomLeft(const VertexBuffer& vertices) {
  return static_cast<std::size_t>(vertices.end - vertices.write);
}

// Requests a larger buffer for the next time, up to the largest size.
static void requestLargerBuffer(VertexBuffer& vertices, std::uint32_t bytes) {
  constexpr std::uint32_t step = 16384;
  if (vertices.wantedSize < bytes)
    vertices.wantedSize = bytes >= vertices.largestSize ? vertices.largestSize : (bytes + step - 1) / step * step;
  else if (vertices.wantedSize < vertices.largestSize)
    vertices.wantedSize += step;
}

extern "C" {

int __glZOXTCLAllocVertexBuffer(ContextRecord* ctx) {
  CommandBuffer& commands = ctx->chipContext.commands;
  commands.submissionEnabled = true;
  IndirectBuffer* buffer = claimBuffer(ctx->entry.qs);
  if (!buffer) return 0;
  VertexBuffer& vertices = commands.vertices;
  vertices = {};
  vertices.buffer = buffer;
  vertices.begin = vertices.write = buffer->address;
  vertices.end = buffer->address + buffer->size / 4;
  vertices.size = vertices.largestSize = vertices.wantedSize = buffer->size;
  vertices.chipAddress = buffer->chipAddress;
  return 1;
}

void __glZOXTCLCleanupVertexBuffer(ContextRecord* ctx) {
  CommandBuffer& commands = ctx->chipContext.commands;
  if (commands.vertices.buffer) {
    *commands.vertices.buffer->age = commands.lastSubmitted;  // the chip may still be reading it
    giveBackBuffer(ctx->entry.qs, commands.vertices.buffer);
  }
  commands.vertices = {};
}

void __glZOXTCLFreeVertexBuffer() {}

std::uint32_t __glZOXTCLGetSpaceImmediate(ContextRecord* ctx, std::uint32_t commandDwords, std::uint32_t vertexDwords,
                                          int* ok) {
  CommandBuffer& commands = ctx->chipContext.commands;
  VertexBuffer& vertices = commands.vertices;
  const bool fits = commands.roomLeft() >= commandDwords;
  while (reinterpret_cast<std::uintptr_t>(vertices.write) % 64 && vertices.write < vertices.end) *vertices.write++ = 0;
  if (roomLeft(vertices) < vertexDwords) {
    requestLargerBuffer(vertices, vertexDwords * 4);
    __glZOXSubmitBM(ctx);
  } else if (!fits) {
    __glZOXSubmitBM(ctx);
  }
  *ok = commands.roomLeft() >= commandDwords && roomLeft(vertices) >= vertexDwords;
  if (!*ok) return 0;
  return vertices.chipAddress + static_cast<std::uint32_t>(vertices.write - vertices.begin) * 4;
}

}  // extern "C"
