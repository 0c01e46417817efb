#include <algorithm>
#include <new>
#include <numeric>
#include <utility>

#include "client/chip/buffered/buffered_vertices.h"
#include "client/context/context.h"

extern "C" {

void __TavikTCLInitVertexCache(ContextRecord* ctx) {
  void* const memory = ctx->imports.malloc(sizeof(TCLVertexCache));
  if (!memory) return;
  TCLVertexCache& cache = *(ctx->chipContext.buffered = new (memory) TCLVertexCache());
  for (int i = 0; i < BUFFERED_ARRAY_COUNT; ++i) cache.arrays[i] = cache.own[i];
  std::iota(std::begin(cache.inOrder), std::end(cache.inOrder), 0u);
  cache.order = cache.inOrder;
}

// If memory runs out, the patch stays null and PN triangles are drawn without tessellation.
void __glZOXTCLInitHosVertexCache(ContextRecord* ctx) {
  TCLVertexCache* const cache = ctx->chipContext.buffered;
  if (cache && !cache->patch)
    cache->patch = static_cast<HosVertexCache*>(ctx->imports.calloc(1, sizeof(HosVertexCache)));
}

void __glZOXTCLFreeVertexCache(ContextRecord* ctx) {
  TCLVertexCache* const cache = std::exchange(ctx->chipContext.buffered, nullptr);
  if (!cache) return;
  ctx->imports.free(cache->patch);
  ctx->imports.free(cache);
}
}
