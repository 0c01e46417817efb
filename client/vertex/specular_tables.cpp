// Tables of powers, for specular highlights and spot lights. Tables with the same exponent are shared; unused ones stay
// in the cache until it is full.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "client/context/context.h"
#include "client/vertex/software_lighting.h"

namespace {

constexpr int manyTables = 32, growth = 6;

void remove(LUTCache& cache, int index) {
  std::memmove(cache.entries + index, cache.entries + index + 1,
               static_cast<std::size_t>(cache.count - index - 1) * sizeof(LUTCache::Entry));
  --cache.count;
}

void makeRoom(ContextRecord* ctx, LUTCache& cache) {
  if (cache.count < manyTables) return;
  for (int i = 0; i < cache.count; ++i) {
    SpecularLUT* const table = cache.entries[i].table;
    if (table->refCount != 1) continue;
    remove(cache, i);
    __glFreeSpecLUT(ctx, table);
    return;
  }
}

bool grow(ContextRecord* ctx, LUTCache& cache) {
  if (cache.count < cache.capacity) return true;
  const int capacity = cache.capacity + growth;
  void* const entries =
      ctx->imports.realloc(cache.entries, static_cast<std::size_t>(capacity) * sizeof(LUTCache::Entry));
  if (!entries) return false;
  cache.entries = static_cast<LUTCache::Entry*>(entries);
  cache.capacity = capacity;
  return true;
}

void fill(SpecularLUT* lut, float exponent) {
  lut->exponent = exponent;
  lut->threshold = exponent != 0 ? static_cast<float>(std::pow(0.0007, 1.0 / exponent)) : 0;
  lut->scale = 255 / (1 - lut->threshold);
  double x = lut->threshold;
  const double step = (1.0 - lut->threshold) / 255;
  for (float& power : lut->table) {
    power = static_cast<float>(std::pow(x, double{exponent}));
    x += step;
  }
}

}  // namespace

extern "C" {

// Null: there is no such table; `index` is the position at which to insert it.
SpecularLUT* __glFindSpecLUT(ContextRecord* ctx, float exponent, int* index) {
  const LUTCache& cache = *ctx->vertex.lighting.lutCache;
  LUTCache::Entry* const end = cache.entries + cache.count;
  LUTCache::Entry* const entry = std::lower_bound(
      cache.entries, end, exponent, [](const LUTCache::Entry& entry, float value) { return entry.exponent < value; });
  *index = static_cast<int>(entry - cache.entries);
  return entry != end && entry->exponent == exponent ? entry->table : nullptr;
}

SpecularLUT* __glCreateSpecLUT(ContextRecord* ctx, float exponent) {
  if (!ctx->vertex.lighting.lutCache) __glInitLUTCache(ctx);
  LUTCache* const cache = ctx->vertex.lighting.lutCache;
  if (!cache) return nullptr;
  int index;
  if (SpecularLUT* const found = __glFindSpecLUT(ctx, exponent, &index)) {
    ++found->refCount;
    return found;
  }
  makeRoom(ctx, *cache);
  __glFindSpecLUT(ctx, exponent, &index);
  auto* const lut = static_cast<SpecularLUT*>(ctx->imports.malloc(sizeof(SpecularLUT)));
  if (!lut) return nullptr;
  fill(lut, exponent);
  lut->refCount = 1;
  if (!grow(ctx, *cache)) return lut;
  std::memmove(cache->entries + index + 1, cache->entries + index,
               static_cast<std::size_t>(cache->count - index) * sizeof(LUTCache::Entry));
  cache->entries[index] = {exponent, lut};
  ++cache->count;
  ++lut->refCount;
  return lut;
}

void __glFreeSpecLUT(ContextRecord* ctx, SpecularLUT* table) {
  if (table && --table->refCount == 0) ctx->imports.free(table);
}

void __glInitLUTCache(ContextRecord* ctx) {
  LUTCache*& cache = ctx->vertex.lighting.lutCache;
  if (cache) return;
  cache = static_cast<LUTCache*>(ctx->imports.calloc(1, sizeof(LUTCache)));
  if (!cache) return;
  cache->entries = static_cast<LUTCache::Entry*>(ctx->imports.malloc(sizeof(LUTCache::Entry)));
  cache->capacity = cache->entries ? 1 : 0;
}

void __glFreeLUTCache(ContextRecord* ctx) {
  LightingState& lighting = ctx->vertex.lighting;
  for (MaterialDerivedRecord* face : {&lighting.front, &lighting.back}) {
    __glFreeSpecLUT(ctx, face->lut);
    face->lut = nullptr;
  }
  for (LightDerivedRecord& light : lighting.lights) {
    __glFreeSpecLUT(ctx, light.spotLUT);
    light.spotLUT = nullptr;
  }
  LUTCache*& cache = lighting.lutCache;
  if (!cache) return;
  for (int i = 0; i < cache->count; ++i) __glFreeSpecLUT(ctx, cache->entries[i].table);
  ctx->imports.free(cache->entries);
  ctx->imports.free(cache);
  cache = nullptr;
}

}  // extern "C"
