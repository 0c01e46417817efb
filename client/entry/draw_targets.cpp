// What a context draws to at the moment: the window's own pixels, pixels that other windows share, memory that the chip
// reaches.
#include <algorithm>

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/context/entry/framebuffer_objects.h"

namespace {

template <std::size_t n>
bool drawsToOneOf(const ContextRecord* ctx, const GLenum (&names)[n]) {
  const ColorBufferAttribs& state = ctx->attribs.colorBuffer;
  for (int i = 0; i < drawBufferSlots && state.drawnBufferMask >> i; ++i)
    if (std::find(names, names + n, state.drawBuffers[i]) != names + n) return true;
  return false;
}

constexpr GLenum frontNames[] = {GL_FRONT_LEFT, GL_FRONT_RIGHT, GL_FRONT, GL_LEFT, GL_FRONT_AND_BACK};
constexpr GLenum backNames[] = {GL_BACK_LEFT, GL_BACK_RIGHT, GL_BACK, GL_LEFT, GL_RIGHT, GL_FRONT_AND_BACK};

bool isShared(const DrawBuf* buffer) { return buffer && !buffer->windowSized; }

}  // namespace

extern "C" {

int __glDrawingToFront(ContextRecord* ctx) { return drawsToOneOf(ctx, frontNames); }

int __glDrawingToSharedBuffers(ContextRecord* ctx) {
  const BufferRecords& buffers = ctx->entry.buffers;
  return (isShared(buffers.front.surface) && drawsToOneOf(ctx, frontNames)) ||
         (isShared(buffers.back.surface) && drawsToOneOf(ctx, backNames));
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
