#include "client/state/draw_buffers.h"

#include <algorithm>

#include "client/context/entry/command_buffer.h"
#include "client/context/entry/drawable.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

namespace {

bool isStereo(const ContextRecord* ctx) { return ctx->misc.visual.stereo == 1; }
bool isDoubleBuffered(const ContextRecord* ctx) { return ctx->misc.visual.doubleBuffered; }

// GL_NONE may stand for any number of places, each buffer for one only.
GLenum checkDrawBufferList(const ContextRecord* ctx, int count, const GLenum* buffers) {
  for (int i = 0; i < count; ++i) {
    const GLenum buffer = buffers[i];
    if (buffer == GL_NONE) continue;
    const bool single = (buffer >= GL_FRONT_LEFT && buffer <= GL_BACK_RIGHT) || buffer >= GL_AUX0;
    if (!single || checkDrawBuffer(ctx, buffer) || std::find(buffers, buffers + i, buffer) != buffers + i)
      return GL_INVALID_OPERATION;
  }
  return 0;
}

// The buffer that is written when `mode` is asked for.
GLenum selectDrawBuffer(ContextRecord* ctx, GLenum mode) {
  GLDrawable* drawable = ctx->entry.draw;
  const bool stereo = isStereo(ctx);
  const bool backIsFront = drawable && drawable->options.clearBackThroughFront;
  const bool hasBack = isDoubleBuffered(ctx) && !backIsFront;
  switch (mode) {
    case GL_FRONT_LEFT:
    case GL_FRONT:
      if (drawable && ctx->path.softwareRaster) drawable->frontDirty = true;
      return stereo ? mode : GL_FRONT;
    case GL_BACK_LEFT:
      return backIsFront ? (stereo ? GL_FRONT_LEFT : GL_FRONT) : (stereo ? GL_BACK_LEFT : GL_BACK);
    case GL_BACK:
      return backIsFront ? GL_FRONT : GL_BACK;
    case GL_BACK_RIGHT:
      return backIsFront ? GL_FRONT_RIGHT : GL_BACK_RIGHT;
    case GL_LEFT:
    case GL_FRONT_AND_BACK:
      if (!hasBack) return mode == GL_LEFT && stereo ? GL_FRONT_LEFT : GL_FRONT;
      return stereo ? mode : GL_FRONT_AND_BACK;
    case GL_RIGHT:
      return hasBack ? GL_RIGHT : GL_FRONT_RIGHT;
    default:
      if (mode >= GL_AUX0 && drawable) tnxX11AllocateAuxBuffer(drawable, ctx, int(mode - GL_AUX0));
      return mode;  // GL_NONE is 0
  }
}

// While nothing is drawn the colour mask is 0 and the application's waits in the upper bits.
void updateDrawnBufferMask(ContextRecord* ctx, std::uint32_t drawn) {
  ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  const bool before = color.drawnBufferMask, now = drawn;
  color.drawnBufferMask = drawn;
  updateDrawBuffersKey(ctx);
  if (before == now) return;
  std::uint8_t& mask = color.colorMaskBits;
  mask = now ? (mask & 0xF0) | mask >> 4 : mask << 4;
  queueGroup(ctx, DIRTY_COLOR);
  markProcs(ctx);
}

}  // namespace

GLenum checkDrawBuffer(const ContextRecord* ctx, GLenum mode) {
  bool exists = false;
  switch (mode) {
    case GL_NONE:
    case GL_FRONT_LEFT:
    case GL_FRONT:
    case GL_LEFT:
    case GL_FRONT_AND_BACK:
      exists = true;
      break;
    case GL_BACK_LEFT:
    case GL_BACK:
      exists = isDoubleBuffered(ctx);
      break;
    case GL_BACK_RIGHT:
      exists = isDoubleBuffered(ctx) && isStereo(ctx);
      break;
    case GL_FRONT_RIGHT:
    case GL_RIGHT:
      exists = isStereo(ctx);
      break;
    default:
      exists = mode >= GL_AUX0 && mode - GL_AUX0 < GLenum(ctx->misc.visual.auxBuffers);
  }
  return exists ? 0 : GL_INVALID_OPERATION;
}

void setDrawBuffers(ContextRecord* ctx, int count, const GLenum* buffers) {
  ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  std::uint32_t drawn = 0;
  for (int i = 0; i < drawBufferSlots; ++i) {
    const GLenum buffer = i < count ? buffers[i] : GL_NONE;
    color.drawBuffers[i] = selectDrawBuffer(ctx, buffer);
    color.requestedDrawBuffers[i] = buffer;
    if (buffer != GL_NONE) drawn |= 1u << i;
  }
  updateDrawnBufferMask(ctx, drawn);
  queueGroup(ctx, DIRTY_DRAW_BUFFER);
  ctx->procs.pickBufferProcs(ctx);
  queueGroup(ctx, DIRTY_VIEWPORT);
  queueGroup(ctx, DIRTY_BUFFERS);
  queueGroup(ctx, DIRTY_MULTISAMPLE);
  markProcs(ctx);
}

extern "C" {

void __glim_DrawBuffer(GLenum mode) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  // Two names may mean one buffer, and queries answer the one that was asked for.
  if (mode == color.drawBuffers[0] && mode == color.requestedDrawBuffers[0] && color.drawnBufferMask == 1) return;
  if (const GLenum error = checkDrawBuffer(ctx, mode)) {
    __glSetError(error);
    return;
  }
  ctx->procs.flush(ctx);
  if (ctx->chip.drawBuffer && ctx->chip.drawBuffer(ctx, mode)) return;
  setDrawBuffers(ctx, 1, &mode);
}

void __glim_DrawBuffersZOX(GLsizei n, const GLenum* bufs) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  if (n <= 0 || n > ctx->limits.drawBuffers || checkDrawBufferList(ctx, n, bufs)) {
    __glSetError(GL_INVALID_OPERATION);
    return;
  }
  const ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  bool same = true;
  for (int i = 0; i < drawBufferSlots; ++i) same = same && color.drawBuffers[i] == (i < n ? bufs[i] : GLenum(GL_NONE));
  if (same) return;
  __glZOXSubmitBM(ctx);
  setDrawBuffers(ctx, n, bufs);
}

void __glim_ColorMask(GLboolean red, GLboolean green, GLboolean blue, GLboolean alpha) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  const auto bits = std::uint8_t(bool(red) | bool(green) << 1 | bool(blue) << 2 | bool(alpha) << 3);
  if (!color.drawnBufferMask) {
    color.colorMaskBits = (color.colorMaskBits & 0xF) | bits << 4;
    return;
  }
  if ((color.colorMaskBits & 0xF) == bits) return;
  color.colorMaskBits = (color.colorMaskBits & 0xF0) | bits;
  queueGroup(ctx, DIRTY_COLOR);
  markProcs(ctx);
}

void __glim_IndexMask(GLuint mask) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  ctx->attribs.colorBuffer.indexMask = mask & ctx->limits.maxColorIndex;
  queueGroup(ctx, DIRTY_COLOR);
  markChanged(ctx);
}

}  // extern "C"
