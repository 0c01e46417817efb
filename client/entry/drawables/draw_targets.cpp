// Properties of the current draw buffers: are they part of the screen's buffers, and can the chip reach them?
#include <algorithm>

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/context/entry/framebuffer_objects.h"
#include "client/context/entry/named_buffers.h"

namespace {

bool isShared(const DrawBuf* buffer) { return buffer && !buffer->windowSized; }

}  // namespace

bool drawsIntoScreen(const ContextRecord* ctx) {
  const DrawBuf* const color = ctx->procs.drawSurface[0];
  const DrawBuf* const first = color ? color : ctx->entry.buffers.depth.surface;
  return !first || !first->windowSized;
}

extern "C" {

int __glDrawingToFront(ContextRecord* ctx) { return (drawnBuffers(ctx) & frontBuffers) != 0; }

int __glDrawingToSharedBuffers(ContextRecord* ctx) {
  const BufferRecords& buffers = ctx->entry.buffers;
  const std::uint32_t drawn = drawnBuffers(ctx);
  // Without colour buffers, the depth and stencil buffers decide.
  if (!drawn) return isShared(buffers.depth.surface) || isShared(buffers.stencil.surface);
  return (isShared(buffers.front.surface) && drawn & frontBuffers) ||
         (isShared(buffers.back.surface) && drawn & backBuffers);
}

int __glBuffersHWRenderable(ContextRecord* ctx) {
  const BufferRecords& buffers = ctx->entry.buffers;
  const auto isReachable = [](const BufferRecord* record) {
    return !record || !record->surface || record->surface->renderable;
  };
  return std::all_of(std::begin(ctx->procs.drawBufferRecord), std::end(ctx->procs.drawBufferRecord), isReachable) &&
         (!buffers.depth.bits || isReachable(&buffers.depth)) &&
         (!buffers.stencil.bits || isReachable(&buffers.stencil));
}

}  // extern "C"
