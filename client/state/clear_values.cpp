// Clear values. glClear reads them directly, so most of them need no validation.
#include <algorithm>

#include "client/context/state/setter.h"
#include "client/context/vertex/current.h"
#include "client/dispatch/gl_routines.h"

extern "C" {

void __glim_ClearColor(GLclampf red, GLclampf green, GLclampf blue, GLclampf alpha) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  ColorBufferAttribs& color = ctx->attribs.colorBuffer;
  const float passed[4] = {red, green, blue, alpha};
  if (std::equal(passed, passed + 4, color.clearColorUnclamped)) return;
  std::copy_n(passed, 4, color.clearColorUnclamped);
  __glClampColorf(ctx, color.clearColor, passed);
}

void __glim_ClearAccum(GLfloat red, GLfloat green, GLfloat blue, GLfloat alpha) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  float* clear = ctx->attribs.accum.clear;
  const float passed[4] = {red, green, blue, alpha};
  if (std::equal(passed, passed + 4, clear)) return;
  std::transform(passed, passed + 4, clear, [](float v) { return std::clamp(v, -1.0f, 1.0f); });
  markDirty(ctx, DIRTY_PROCS);
}

void __glim_ClearDepth(GLclampd depth) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  ctx->attribs.depth.clear = depth > 0 ? std::min(depth, 1.0) : 0;  // a NaN becomes 0
  markDirty(ctx, DIRTY_PROCS);
}

void __glim_ClearIndex(GLfloat c) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const int largest = ctx->limits.maxColorIndex;
  float& stored = ctx->attribs.colorBuffer.clearIndex;
  if (ctx->misc.visual.colorIndexMode > 0 && largest > 0) {
    stored = c / float(largest);  // indexes are stored as red
  } else {
    // Four fraction bits, and the integer part wraps to the range of indexes.
    stored = float(__glFloatToInt(c * 16) & (largest * 16 + 15)) * 0.0625f;
  }
}

void __glim_ClearStencil(GLint s) {
  ContextRecord* ctx = contextOutsideBegin();
  if (!ctx) return;
  const auto value = std::uint16_t(s & ((1 << ctx->limits.stencilBits) - 1));
  if (ctx->attribs.stencil.clear == value) return;
  ctx->attribs.stencil.clear = value;
  markDirty(ctx, DIRTY_PROCS);
}

}  // extern "C"
