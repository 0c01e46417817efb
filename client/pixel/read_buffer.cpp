// glReadBuffer.
#include "client/context/entry/named_buffers.h"
#include "client/context/entry/pixel_window.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

namespace {

// The buffer that `mode` selects, by its usual name; 0: none, with the reason in `error`.
GLenum chooseBuffer(ContextRecord* ctx, GLenum mode, GLenum& error) {
  error = mode < GL_FRONT_LEFT || mode == GL_FRONT_AND_BACK || mode > 0x4FF ? GL_INVALID_ENUM : GL_INVALID_OPERATION;
  if (error == GL_INVALID_ENUM) return 0;
  const std::uint32_t buffer = bufferReadAs(mode);
  if (!(buffer & buffersOfReadWindow(ctx))) return 0;
  for (const GLenum name : {GL_FRONT, GL_FRONT_RIGHT, GL_BACK, GL_BACK_RIGHT})
    if (bufferReadAs(name) == buffer) return name;
  GLDrawable* drawable = readWindow(ctx).drawable;
  const GLenum index = mode - GL_AUX0;
  if (!drawable) return 0;
  tnxX11AllocateAuxBuffer(drawable, ctx, int(index));
  return drawable->aux && drawable->aux[index].hasMemory ? mode : 0;
}

}  // namespace

extern "C" void __glim_ReadBuffer(GLenum mode) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  GLenum error = 0;
  const GLenum buffer = chooseBuffer(ctx, mode, error);
  if (!buffer) return __glSetError(error);
  ctx->attribs.pixel.readBuffer = buffer;
  ctx->attribs.pixel.readBufferRequested = mode;
  markDirty(ctx, DIRTY_PIXEL, DIRTY_PIXEL_PATH, DIRTY_DRAW_BUFFER, DIRTY_PROCS);
  ctx->procs.pickBufferProcs(ctx);
}
