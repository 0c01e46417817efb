// glReadBuffer.
#include "client/context/entry/pixel_window.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

namespace {

// The buffer that reads take for `mode`; 0 with the error when there is none.
GLenum chooseBuffer(ContextRecord* ctx, GLenum mode, GLenum& error) {
  const VisualProperties& visual = ctx->misc.visual;
  const bool stereo = visual.stereo == 1;
  bool exists = true;
  GLenum buffer = mode;
  switch (mode) {
    case GL_FRONT_LEFT:
    case GL_FRONT:
    case GL_LEFT:
      buffer = GL_FRONT;
      break;
    case GL_FRONT_RIGHT:
    case GL_RIGHT:
      buffer = GL_FRONT_RIGHT;
      exists = stereo;
      break;
    case GL_BACK_LEFT:
    case GL_BACK:
      buffer = GL_BACK;
      exists = visual.doubleBuffered;
      break;
    case GL_BACK_RIGHT:
      exists = stereo && visual.doubleBuffered;
      break;
    default: {
      const GLenum index = mode - GL_AUX0;
      if (mode < GL_AUX0 || mode > 0x4FF) {
        error = GL_INVALID_ENUM;
        return 0;
      }
      GLDrawable* drawable = readWindow(ctx).drawable;
      exists = index < GLenum(visual.auxBuffers) && drawable;
      if (exists) {
        tnxX11AllocateAuxBuffer(drawable, ctx, int(index));
        exists = drawable->aux && drawable->aux[index].hasMemory;
      }
    }
  }
  if (!exists) error = GL_INVALID_OPERATION;
  return exists ? buffer : 0;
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
  ctx->dirty.set(DIRTY_PROCS);
  ctx->dirty.set(DIRTY_PIXEL_PATH);
  queueGroup(ctx, DIRTY_PIXEL);
  queueGroup(ctx, DIRTY_DRAW_BUFFER);
  markChanged(ctx);
  ctx->procs.pickBufferProcs(ctx);
}
