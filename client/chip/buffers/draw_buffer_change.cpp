// What glDrawBuffer does besides setting state: saves and loads shared samples, and gives buffers with wide pixels an
// output each.
#include <algorithm>
#include <bit>

#include "client/context/chip/hook_routines.h"
#include "client/context/entry/named_buffers.h"
#include "client/dispatch/gl_routines.h"

namespace {

// If all buffers of a window share the screen's samples, these hold only the buffer that is drawn to; the others are in
// the screen's buffers without samples. The front buffer has already been copied to the window.
struct PlainBuffer {
  DrawBuf *samples, *plain;
};
PlainBuffer plainBufferOf(const ContextRecord* ctx, const GLDrawable* drawable, GLenum mode) {
  const std::uint32_t buffers = buffersDrawnAs(ctx, mode);
  if (buffers & BUFFER_BACK) return {drawable->back, drawable->displayBack};
  if (buffers & BUFFER_BACK_RIGHT) return {drawable->backRight, drawable->displayBackRight};
  return {};
}

void copySamples(ContextRecord* ctx, GLDrawable* drawable, GLenum mode, int reverse) {
  const auto [samples, plain] = plainBufferOf(ctx, drawable, mode);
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
  // The chip can copy one output to several buffers only if a pixel has at most 32 bits. For wider ones, the buffers
  // are set as a list.
  const std::uint32_t buffers = buffersDrawnAs(ctx, mode);
  if (std::has_single_bit(buffers) || drawable->front->bitsPerPixel <= 32) return 0;
  GLenum names[drawBufferSlots];
  int count = 0;
  for (const GLenum name : {GL_FRONT_LEFT, GL_BACK_LEFT, GL_FRONT_RIGHT, GL_BACK_RIGHT})
    if (buffersOfName(name) & buffers) names[count++] = name;
  if (!count) return 0;
  __glim_DrawBuffersZOX(count, names);
  GLenum* asked = ctx->attribs.colorBuffer.requestedDrawBuffers;
  std::fill_n(asked, drawBufferSlots, GL_NONE);
  asked[0] = mode;
  return 1;
}
