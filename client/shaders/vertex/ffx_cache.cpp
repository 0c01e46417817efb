// The programs by their keys, in the chains of a hash table. It starts small and with a sum as its hash, since most
// applications use only a handful of states.
#include "client/shaders/vertex/ffx_cache.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "client/context/context.h"
#include "client/shaders/vertex/ffx.h"

namespace {

constexpr std::uint32_t firstBuckets = 5, mostBuckets = 64303, growth = 2137;
constexpr std::uint32_t mostPrograms = 1'000'001;
constexpr std::uint32_t weakChain = 4, strongChain = 7;  // the longest chains that are accepted with each hash

using Words = std::array<std::uint32_t, sizeof(FfxVertexState) / 4>;
static_assert(sizeof(Words) == sizeof(FfxVertexState));

std::uint32_t strongHash(const FfxVertexState& state) {
  const auto words = std::bit_cast<Words>(state);
  std::uint32_t hash = 0;
  int turn = 0;
  for (const std::uint32_t word : words) {
    hash ^= std::rotl(word, turn);
    turn = turn <= 29 ? turn + 3 : 0;
  }
  return hash;
}

std::uint32_t bucketOf(const FfxProgramCache& cache, const FfxVertexState& state) {
  if (cache.strongHash) return strongHash(state) % cache.bucketCount;
  return (state.streamCount + state.colorOutputs + state.textureOutputs + state.identity) % cache.bucketCount;
}

bool makeBuckets(ContextRecord* ctx) {
  FfxProgramCache& cache = ctx->vertexPrograms.ffx.cache;
  if (cache.buckets) return true;
  cache.buckets = static_cast<FfxCacheEntry**>(ctx->imports.calloc(firstBuckets, sizeof(FfxCacheEntry*)));
  cache.bucketCount = firstBuckets;
  cache.strongHash = false;
  return cache.buckets;
}

// Goes over to the strong hash. Without memory everything stays as it is.
void ffxRehashProgramCache(ContextRecord* ctx, std::uint32_t more) {
  FfxProgramCache& cache = ctx->vertexPrograms.ffx.cache;
  if (cache.bucketCount == mostBuckets) return;
  const std::uint32_t count = std::min(cache.bucketCount + more, mostBuckets);
  auto** buckets = static_cast<FfxCacheEntry**>(ctx->imports.calloc(count, sizeof(FfxCacheEntry*)));
  if (!buckets) return;
  for (std::uint32_t i = 0; i < cache.bucketCount; ++i) {
    for (FfxCacheEntry* entry = cache.buckets[i]; entry;) {
      FfxCacheEntry* const next = entry->next;
      FfxCacheEntry*& head = buckets[strongHash(entry->state) % count];
      entry->next = head;
      head = entry;
      entry = next;
    }
  }
  ctx->imports.free(cache.buckets);
  cache.buckets = buckets;
  cache.bucketCount = count;
  cache.strongHash = true;
}

void deleteEntry(ContextRecord* ctx, FfxCacheEntry* entry) {
  FFX_DeleteProgram(ctx, entry->program);
  ctx->imports.free(entry->constants);
  ctx->imports.free(entry->constantMap);
  ctx->imports.free(entry);
}

void emptyCache(ContextRecord* ctx) {
  FfxProgramCache& cache = ctx->vertexPrograms.ffx.cache;
  for (std::uint32_t i = 0; cache.buckets && i < cache.bucketCount; ++i) {
    for (FfxCacheEntry* entry = cache.buckets[i]; entry;) {
      FfxCacheEntry* const next = entry->next;
      deleteEntry(ctx, entry);
      entry = next;
    }
    cache.buckets[i] = nullptr;
  }
  cache.sinceFlush = 0;
  cache.current = nullptr;
}

}  // namespace

extern "C" {

FfxCacheEntry* __ZOXTCLFFXFindCachedProgram(ContextRecord* ctx, const FfxVertexState* state) {
  FfxProgramCache& cache = ctx->vertexPrograms.ffx.cache;
  if (!cache.buckets) return nullptr;
  if (cache.current && cache.current->state == *state) return cache.current;
  std::uint32_t visited = 0;
  for (FfxCacheEntry* entry = cache.buckets[bucketOf(cache, *state)]; entry; entry = entry->next, ++visited)
    if (entry->state == *state) return entry;
  if (!cache.strongHash && visited > weakChain)
    ffxRehashProgramCache(ctx, 0);
  else if (cache.strongHash && visited > strongChain)
    ffxRehashProgramCache(ctx, growth);
  return nullptr;
}

FfxCacheEntry* __ZOXTCLFFXAddCachedProgram(ContextRecord* ctx, const FfxVertexState* state, FfxProgram* program,
                                           std::uint32_t vertexInputs, std::uint32_t outputWord,
                                           std::uint32_t constantCount, FfxConstantMap* constantMap, int tooLong) {
  FfxProgramCache& cache = ctx->vertexPrograms.ffx.cache;
  const ContextImports& imports = ctx->imports;
  auto* entry = static_cast<FfxCacheEntry*>(imports.malloc(sizeof(FfxCacheEntry)));
  const bool onlyMvp = constantMap && constantMap->count == 1 && constantMap->entries[0].kind == FFX_K_MVP &&
                       constantMap->entries[0].argument == 0;
  const bool buffered = constantMap && !onlyMvp && constantCount;
  if (!constantMap) constantMap = __ZOXTCLFFXAllocConstantMap(ctx);
  float* constants = buffered ? static_cast<float*>(imports.calloc(constantCount, 4 * sizeof(float))) : nullptr;
  if (!entry || !program || !constantMap || (buffered && !constants) || !makeBuckets(ctx)) {
    FFX_DeleteProgram(ctx, program);
    imports.free(constants);
    imports.free(constantMap);
    imports.free(entry);
    return nullptr;
  }
  if (cache.sinceFlush >= mostPrograms) emptyCache(ctx);
  FfxCacheEntry*& head = cache.buckets[bucketOf(cache, *state)];
  *entry = {.state = *state,
            .serial = cache.sinceFlush++,
            .vertexInputs = vertexInputs,
            .outputWord = outputWord,
            .temporaries = program->temporariesUsed,
            .constantCount = constantCount,
            .constants = constants,
            .constantMap = constantMap,
            .program = program,
            .onlyMvp = onlyMvp,
            .tooLong = tooLong != 0,
            .next = head};
  return head = entry;
}

void __ZOXTCLFFXFreeHashTable(ContextRecord* ctx) { emptyCache(ctx); }
}
