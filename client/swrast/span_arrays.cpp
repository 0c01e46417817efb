#include "client/swrast/span_arrays.h"

#include "client/core/context.h"

template <class Element>
static bool allocate(ContextRecord* ctx, Element*& array, int count) {
  array = static_cast<Element*>(ctx->imports.calloc(count, sizeof(Element)));
  return array;
}

static void release(ContextRecord* ctx, const SpanArrays& arrays) {
  ctx->imports.free(arrays.color);
  ctx->imports.free(arrays.secondary);
  for (auto* color : arrays.drawColor) ctx->imports.free(color);
  ctx->imports.free(arrays.depth);
  ctx->imports.free(arrays.mask);
}

int growSpanArrays(ContextRecord* ctx, int length) {
  SpanArrays& arrays = ctx->soft.spans;
  if (length <= arrays.length) return 1;
  SpanArrays grown = {length};
  bool complete = allocate(ctx, grown.color, length) && allocate(ctx, grown.secondary, length) &&
                  allocate(ctx, grown.depth, length) && allocate(ctx, grown.mask, (length + 31) / 32);
  for (int i = 0; i < ctx->limits.drawBufferSlots; i++)
    complete = complete && allocate(ctx, grown.drawColor[i], length);
  release(ctx, complete ? arrays : grown);
  if (complete) arrays = grown;
  return complete;
}

void freeSpanArrays(ContextRecord* ctx) {
  release(ctx, ctx->soft.spans);
  ctx->soft.spans = {};
}
