// Selects the buffers that are drawn to and read from.
#include <algorithm>
#include <bit>

#include "client/context/entry/named_buffers.h"
#include "client/state/read_buffer.h"

// The record whose format is used for all buffers of this name: the first back buffer if there is one.
static ColorBufferRecord* drawRecord(ContextRecord* ctx, GLenum name) {
  const std::uint32_t buffers = buffersDrawnAs(ctx, name), behind = buffers & backBuffers;
  const std::uint32_t chosen = behind ? behind : buffers;
  return chosen ? &colorRecord(ctx->entry.buffers, chosen & -chosen) : nullptr;
}

ColorBufferRecord* chooseReadBuffer(ContextRecord* ctx) {
  std::uint32_t buffer = bufferReadAs(ctx->attribs.pixel.readBuffer);
  if (buffer & backBuffers && !(buffersOfReadWindow(ctx) & backBuffers)) buffer >>= 2;  // selected for another window
  const bool right = buffer & (BUFFER_FRONT_RIGHT | BUFFER_BACK_RIGHT);
  ColorBufferRecord& record = colorRecord(ctx->entry.current, buffer);
  return right && !record.surface ? &colorRecord(ctx->entry.current, buffer >> 1) : &record;
}

extern "C" {

void __glZOXPickBufferProcs(ContextRecord* ctx) {
  ContextProcTable& procs = ctx->procs;
  const ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  procs.drawsCopies = std::popcount(buffersDrawnAs(ctx, color.drawBuffers[0])) > 1;
  const std::uint32_t drawn = color.drawnBufferMask();
  for (int i = 0; i < drawBufferSlots; i++)
    procs.drawBufferRecord[i] = drawn >> i & 1 ? drawRecord(ctx, color.drawBuffers[i]) : nullptr;
  procs.firstStandsIn = drawn && !(drawn & 1);
  if (procs.firstStandsIn) procs.drawBufferRecord[0] = procs.drawBufferRecord[std::countr_zero(drawn)];
  __glZOXPickDrawSurfaces(ctx);
  procs.readBufferRecord = chooseReadBuffer(ctx);
}

void __glZOXPickDrawSurfaces(ContextRecord* ctx) {
  ContextProcTable& procs = ctx->procs;
  procs.drawSurfaceCount = 0;
  std::fill(std::begin(procs.drawSurface), std::end(procs.drawSurface), nullptr);
  const auto add = [&procs](const ColorBufferRecord& record) {
    if (record.surface && procs.drawSurfaceCount < drawBufferSlots)
      procs.drawSurface[procs.drawSurfaceCount++] = record.surface;
  };

  // A draw buffer with several surfaces also takes the slots of the draw buffers after it.
  const int slots = std::min(ctx->limits.drawBufferSlots, drawBufferSlots);
  for (int i = 0; i < slots;) {
    const int before = procs.drawSurfaceCount;
    const ColorBufferAttribs& color = ctx->attribs.colorBuffer;
    if (color.drawBuffers[i] != GL_NONE)
      eachColorRecord(ctx->entry.buffers, buffersDrawnAs(ctx, color.drawBuffers[i]), add);
    else if (color.drawnBufferMask() >> i && procs.drawBufferRecord[0])
      add(*procs.drawBufferRecord[0]);  // each shader output keeps its slot
    i += std::max(1, procs.drawSurfaceCount - before);
  }
}

}  // extern "C"
