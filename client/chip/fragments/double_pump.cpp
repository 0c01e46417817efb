#include "client/context/chip/double_pump.h"

#include <bit>

#include "client/context/context.h"
#include "client/context/entry/drawable.h"
#include "client/context/state/errors.h"

void recordWord(ContextRecord* ctx, std::uint32_t* position, PumpKind kind, std::uint32_t saved0,
                std::uint32_t saved1) {
  DoublePumpBuf& pump = ctx->chipContext.pump;
  const std::size_t count = static_cast<std::size_t>(pump.end - pump.begin);
  if (count == pump.capacity) {
    const std::uint32_t capacity = pump.capacity ? 2 * pump.capacity : pumpRecords;
    auto* begin = static_cast<PumpRecord*>(ctx->imports.realloc(pump.begin, capacity * sizeof(PumpRecord)));
    if (!begin) return __glSetError(GL_OUT_OF_MEMORY);
    pump = {begin, begin + count, capacity, pump.bandReplay};
  }
  *pump.end++ = {static_cast<std::uint32_t>(position - ctx->chipContext.commands.begin), kind, {{saved0, saved1}}};
}

extern "C" {

std::uint32_t* __TavikRecordVPortXFormInDoublePumpBuf(ContextRecord* ctx, std::uint32_t* position, int word) {
  recordWord(ctx, position + word, PUMP_VIEWPORT);
  return position;
}

std::uint32_t* __TavikRecordScissorInDoublePumpBuf(ContextRecord* ctx, std::uint32_t* position, int word) {
  recordWord(ctx, position + word, PUMP_SCISSOR);
  return position;
}

std::uint32_t* __TavikRecordGAOffsetInDoublePumpBuf(ContextRecord* ctx, std::uint32_t* position, int word) {
  recordWord(ctx, position + word, PUMP_WINDOW_OFFSET);
  return position;
}

std::uint32_t* __TavikRecordRectangleInDoublePumpBuf(ContextRecord* ctx, std::uint32_t* position, float y0, float y1) {
  if (ctx->chipContext.pump.bandReplay)
    recordWord(ctx, position, PUMP_RECTANGLE, std::bit_cast<std::uint32_t>(y0), std::bit_cast<std::uint32_t>(y1));
  return position;
}

void __TavikResetDoublePumpBuf(ContextRecord* ctx) {
  DoublePumpBuf& pump = ctx->chipContext.pump;
  if (!pump.begin) {
    if (!pump.capacity) pump.capacity = pumpRecords;
    pump.begin = static_cast<PumpRecord*>(ctx->imports.malloc(pump.capacity * sizeof(PumpRecord)));
    if (!pump.begin) pump.capacity = 0;
  }
  pump.end = pump.begin;
}

void __TavikSaveDoublePumpBufInIBuf(ContextRecord* ctx, SubmittedBuffer* entry, int detach) {
  DoublePumpBuf& pump = ctx->chipContext.pump;
  const GLDrawable* drawable = ctx->entry.draw;
  *entry = {ctx->chipContext.commands.begin, pump.begin, static_cast<std::uint32_t>(pump.end - pump.begin)};
  for (int i = 0; i < 4; i++) entry->color[i] = ctx->procs.drawSurface[i];
  if (drawable) {
    if (drawable->modes->depthSize > 0)
      entry->depth = drawable->depth;
    else if (drawable->modes->stencilSize > 0)
      entry->depth = drawable->stencil;
  }
  if (detach) pump.begin = pump.end = nullptr;
}
}
