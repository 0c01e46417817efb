// Which buffers are drawn to and read from.
#include <algorithm>
#include <bit>

#include "client/context/context.h"
#include "client/state/read_buffer.h"

static bool doubleBuffered(const ContextRecord* ctx) { return ctx->entry.buffers.back.surface; }

static ColorBufferRecord* drawRecord(ContextRecord* ctx, GLenum buffer) {
  BufferRecords& buffers = ctx->entry.buffers;
  const bool hasBack = doubleBuffered(ctx);
  switch (buffer) {
    case GL_FRONT_LEFT:
    case GL_FRONT:
    case GL_LEFT:
      return &buffers.front;
    case GL_FRONT_RIGHT:
      return &buffers.frontRight;
    case GL_BACK_RIGHT:
    case GL_RIGHT:
      return hasBack ? &buffers.backRight : &buffers.frontRight;
    case GL_FRONT_AND_BACK:
      ctx->procs.drawToFrontAndBack = hasBack;
      [[fallthrough]];
    case GL_BACK_LEFT:
    case GL_BACK:
      return hasBack ? &buffers.back : &buffers.front;
    default:
      return &buffers.aux[std::clamp<int>(buffer - GL_AUX0, 0, maxAuxBuffers - 1)];
  }
}

ColorBufferRecord* chooseReadBuffer(ContextRecord* ctx) {
  EntryState& entry = ctx->entry;
  const GLenum buffer = ctx->attribs.pixel.readBuffer;
  const auto orElse = [](ColorBufferRecord* right, ColorBufferRecord* left) {
    return right && right->surface ? right : left;
  };
  switch (buffer) {
    case GL_FRONT:
      return entry.currentFront;
    case GL_FRONT_RIGHT:
      return orElse(entry.currentFrontRight, entry.currentFront);
    case GL_BACK:
      return entry.currentBack;
    case GL_BACK_RIGHT:
      return orElse(entry.currentBackRight, entry.currentBack);
    case GL_NONE:
      return doubleBuffered(ctx) ? entry.currentBack : entry.currentFront;
    default:
      return &entry.current.aux[std::clamp<int>(buffer - GL_AUX0, 0, maxAuxBuffers - 1)];
  }
}

extern "C" {

void __glZOXPickBufferProcs(ContextRecord* ctx) {
  ContextProcTable& procs = ctx->procs;
  const ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  procs.drawToFrontAndBack = false;
  for (int i = 0; i < drawBufferSlots; i++)
    procs.drawBufferRecord[i] = color.drawnBufferMask >> i & 1 ? drawRecord(ctx, color.drawBuffers[i]) : nullptr;
  procs.firstStandsIn = color.drawnBufferMask && !(color.drawnBufferMask & 1);
  if (procs.firstStandsIn) procs.drawBufferRecord[0] = procs.drawBufferRecord[std::countr_zero(color.drawnBufferMask)];
  __glZOXPickDrawSurfaces(ctx);
  procs.readBufferRecord = chooseReadBuffer(ctx);
}

void __glZOXPickDrawSurfaces(ContextRecord* ctx) {
  ContextProcTable& procs = ctx->procs;
  const BufferRecords& buffers = ctx->entry.buffers;
  const std::uint8_t stereo = ctx->misc.visual.stereo;
  procs.drawSurfaceCount = 0;
  std::fill(std::begin(procs.drawSurface), std::end(procs.drawSurface), nullptr);
  const auto add = [&procs](const ColorBufferRecord* record) {
    if (record && record->surface && procs.drawSurfaceCount < drawBufferSlots)
      procs.drawSurface[procs.drawSurfaceCount++] = record->surface;
  };

  // A buffer of several surfaces takes the places of the draw buffers that follow it.
  const int slots = std::min(ctx->limits.drawBufferSlots, drawBufferSlots);
  for (int i = 0; i < slots;) {
    const int before = procs.drawSurfaceCount;
    switch (ctx->attribs.colorBuffer.drawBuffers[i]) {
      case GL_NONE:  // each output has its place
        if (ctx->attribs.colorBuffer.drawnBufferMask >> i) add(procs.drawBufferRecord[0]);
        break;
      case GL_FRONT:
        add(&buffers.front);
        if (stereo) add(&buffers.frontRight);
        break;
      case GL_BACK:
        add(&buffers.back);
        if (stereo == 1) add(&buffers.backRight);
        break;
      case GL_LEFT:
        add(&buffers.front);
        add(&buffers.back);
        break;
      case GL_RIGHT:
        add(&buffers.frontRight);
        add(&buffers.backRight);
        break;
      case GL_FRONT_AND_BACK:
        add(&buffers.front);
        add(&buffers.back);
        if (stereo) add(&buffers.frontRight);
        if (stereo != 2) add(&buffers.backRight);
        break;
      default:
        add(procs.drawBufferRecord[i]);
    }
    i += std::max(1, procs.drawSurfaceCount - before);
  }
}

}  // extern "C"
