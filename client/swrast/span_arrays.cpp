#include "client/context/swrast/span_arrays.h"

#include "client/context/context.h"

template <class Element>
static bool allocate(ContextRecord* ctx, Element*& array, int count) {
  array = static_cast<Element*>(ctx->imports.calloc(count, sizeof(Element)));
  return array;
}

static void release(ContextRecord* ctx, const SpanArrays& arrays) {
  ctx->imports.free(arrays.colorArray);
  ctx->imports.free(arrays.secondaryArray);
  for (auto* color : arrays.drawColorArrays) ctx->imports.free(color);
  ctx->imports.free(arrays.depthArray);
  ctx->imports.free(arrays.maskWords);
}

int growSpanArrays(ContextRecord* ctx, int length) {
  SpanArrays& arrays = ctx->soft.span;
  if (length <= arrays.arrayLength) return 1;
  SpanArrays grown = {length};
  bool complete = allocate(ctx, grown.colorArray, length) && allocate(ctx, grown.secondaryArray, length) &&
                  allocate(ctx, grown.depthArray, length) && allocate(ctx, grown.maskWords, (length + 31) / 32);
  for (int i = 0; i < ctx->limits.drawBufferSlots; i++)
    complete = complete && allocate(ctx, grown.drawColorArrays[i], length + 3);  // they are read four at a time
  release(ctx, complete ? arrays : grown);
  if (complete) arrays = grown;
  return complete;
}

void freeSpanArrays(ContextRecord* ctx) {
  release(ctx, ctx->soft.span);
  ctx->soft.span = {};
}
