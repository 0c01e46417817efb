// What glDrawBuffer leaves behind.
#include "client/context/chip/hook_routines.h"
#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/dispatch/gl_routines.h"

namespace {

// Where all buffers of a window share the screen's samples, only the one that is drawn to lies in them; the others wait
// in the screen's plain buffers. The front buffer has been brought to the window already.
struct PlainBuffer {
  DrawBuf *samples, *plain;
};
PlainBuffer plainBufferOf(const GLDrawable* drawable, GLenum mode) {
  switch (mode) {
    case GL_BACK:
    case GL_BACK_LEFT:
    case GL_FRONT_AND_BACK:
      return {drawable->back, drawable->displayBack};
    case GL_BACK_RIGHT:
      return {drawable->backRight, drawable->displayBackRight};
    default:
      return {};
  }
}

void copySamples(ContextRecord* ctx, GLDrawable* drawable, GLenum mode, int reverse) {
  const auto [samples, plain] = plainBufferOf(drawable, mode);
  if (samples && plain) ctx->imports.resolveMultisample(ctx, drawable, samples, plain, nullptr, reverse, 0);
}

}  // namespace

extern "C" int __TavikDrawBuffer(ContextRecord* ctx, GLenum mode) {
  GLDrawable* drawable = ctx->entry.draw;
  if (!drawable) return 0;
  if (drawable->multisampled() && drawable->displayBack) {
    copySamples(ctx, drawable, ctx->attribs.colorBuffer.drawBuffers[0], 0);
    copySamples(ctx, drawable, mode, 1);
    drawable->frontBehind = true;
  }
  // The chip copies one output into several buffers only while a pixel has 32 bits.
  if (mode != GL_FRONT_AND_BACK || !drawable->modes->doubleBuffer || drawable->front->bitsPerPixel <= 32) return 0;
  constexpr GLenum both[] = {GL_FRONT_LEFT, GL_BACK_LEFT};
  __glim_DrawBuffersZOX(2, both);
  GLenum* asked = ctx->attribs.colorBuffer.requestedDrawBuffers;
  asked[0] = GL_FRONT_AND_BACK, asked[1] = GL_NONE;
  return 1;
}
