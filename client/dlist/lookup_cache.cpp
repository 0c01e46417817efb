#include "client/dlist/lookup_cache.h"

#include "client/context/dlist/name_space.h"

using Cache = ListLookupCache;

extern "C" {

DisplayList* __glLookupList(ContextRecord* ctx, GLuint name) {
  if (ctx->lists.space->shared) return findList(ctx->lists.space, name);
  Cache& cache = ctx->lists.cache;
  const bool inside = cache.phase >= Cache::RECORDING && cache.cursor < cache.count;
  Cache::Entry* const entry = inside ? &cache.entries[cache.cursor] : nullptr;
  if (cache.phase == Cache::REPLAYING && entry && entry->name == name) {
    ++cache.cursor;
    return entry->list;
  }
  DisplayList* const list = findList(ctx->lists.space, name);
  if (cache.phase == Cache::COUNTING) ++cache.count;
  if (entry) {
    *entry = {name, list};
    ++cache.cursor;
  } else if (cache.phase == Cache::REPLAYING) {
    cache.phase = Cache::OFF;
  }
  return list;
}

void __glZOXTCLResetDLCache(ContextRecord* ctx) {
  Cache& cache = ctx->lists.cache;
  if (!ctx->lists.space) return;
  cache.cursor = 0;
  switch (cache.phase) {
    case Cache::OFF:
      cache.count = 0;
      cache.phase = Cache::COUNTING;
      return;
    case Cache::COUNTING: {
      if (!cache.count) return;
      if (cache.count > cache.capacity) {
        const std::uint32_t capacity = (cache.count + 127) & ~127u;
        auto* const entries = static_cast<Cache::Entry*>(ctx->imports.malloc(capacity * sizeof(Cache::Entry)));
        if (!entries) return;
        ctx->imports.free(cache.entries);
        cache.entries = entries;
        cache.capacity = capacity;
      }
      for (std::uint32_t i = 0; i < cache.count; ++i) cache.entries[i] = {};
      cache.phase = Cache::RECORDING;
      return;
    }
    case Cache::RECORDING:
      cache.phase = Cache::REPLAYING;
      return;
    case Cache::REPLAYING:
      return;
  }
}

}  // extern "C"
