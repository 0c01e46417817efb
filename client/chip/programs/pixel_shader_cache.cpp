// Pixel shaders that were made for fixed-function state, found again by that state.
#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <utility>

#include "client/context/chip/pixel_shader_state.h"
#include "client/context/context.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/shaders/fragment/driver_programs/ffx_pixel.h"
#include "client/shaders/fragment/program.h"

namespace {

constexpr std::size_t mostShaders = 1025;
constexpr std::size_t firstBuckets = 5, mostBuckets = 10257, bucketStep = 787;
constexpr int longSimpleChain = 6, longChain = 7;

std::size_t bucketOf(const PixelShaderCache& cache, const FfxPixelState& state) {
  std::uint32_t hash = state.fogMode + state.sumsColors;
  int turn = 0;
  for (const FfxPixelUnit& unit : state.unit) {
    if (!unit.textured) continue;
    std::uint16_t words[sizeof unit / 2];
    std::memcpy(words, &unit, sizeof unit);
    // Most programs know a handful of states, which these tell apart.
    const std::size_t counted = cache.simpleHash ? 2 : std::size(words);
    for (std::size_t i = 0; i < counted; ++i) {
      hash ^= std::rotl(std::uint32_t{words[i]}, turn);
      turn = turn <= 28 ? turn + 3 : 0;
    }
  }
  return hash % cache.buckets.size();
}

void rehash(PixelShaderCache& cache, std::size_t added) {
  if (cache.buckets.size() == mostBuckets) return;
  cache.simpleHash = false;
  cache.buckets.assign(std::min(cache.buckets.size() + added, mostBuckets), nullptr);
  for (const auto& shader : cache.shaders) {
    CompiledPixelShader*& bucket = cache.buckets[bucketOf(cache, shader->state)];
    shader->nextInBucket = std::exchange(bucket, shader.get());
  }
}

void forget(PixelShaderState& state, const CompiledPixelShader* shader) {
  if (state.storeOwner == shader) state.storeOwner = nullptr;
  if (state.constantsOwner == shader) state.constantsOwner = nullptr;
  std::erase(state.store.placed, shader);
}

}  // namespace

void startCache(PixelShaderCache& cache) {
  cache.simpleHash = true;
  cache.buckets.assign(firstBuckets, nullptr);
  cache.shaders.clear();
  cache.shaders.push_back(std::make_unique<CompiledPixelShader>());
  CompiledPixelShader& shader = *cache.shaders[0];
  __TavikProgramNullShaderInput(nullptr, &shader.layout[LAYOUT_PLAIN].output);
  cache.buckets[bucketOf(cache, shader.state)] = &shader;
}

void releaseShaderRecord(ContextRecord* ctx, CompiledPixelShader& shader) {
  ProgramPrivateData* owner = shader.owner;
  if (!owner || &owner->shader == &shader) return;
  ILVirtualMachine* machine = ctx->soft.il.fragment;
  if (machine && machine->tokens == owner->stream.tokens) __glBindILProgram(machine, {});
  if (PixelShaderState* state = ctx->chipContext.pixelShader; state && state->record == owner) state->record = nullptr;
  ilRelease(owner->stream, ctx);
  ctx->imports.free(owner);
  shader.owner = nullptr;
}

extern "C" {

int __TavikCheckToSeeIfUSProgExists(ContextRecord* ctx) {
  PixelShaderState& state = *ctx->chipContext.pixelShader;
  if (state.chosen) {
    state.current = state.chosen;
    return 1;
  }
  PixelShaderCache& cache = state.cache;
  const FfxPixelState wanted = stateOf(ctx);
  CompiledPixelShader** link;
  for (;;) {
    int length = 0;
    for (link = &cache.buckets[bucketOf(cache, wanted)]; *link; link = &(*link)->nextInBucket, ++length) {
      if ((*link)->state != wanted) continue;
      state.current = *link;
      return state.current->owner != nullptr;  // the default one has yet to be made
    }
    if (cache.simpleHash && length > longSimpleChain)
      __TavikRehashUSProgCache(ctx, 0);
    else if (length > longChain && cache.buckets.size() < mostBuckets)
      __TavikRehashUSProgCache(ctx, bucketStep);
    else
      break;
  }
  try {
    if (cache.shaders.size() >= mostShaders) {
      __TavikDeleteAllUSProgs(ctx);
      __TavikPixelShaderInitialize(ctx);
      link = &cache.buckets[bucketOf(cache, wanted)];
      while (*link) link = &(*link)->nextInBucket;
    }
    cache.shaders.push_back(std::make_unique<CompiledPixelShader>());
  } catch (const std::bad_alloc&) {
    __glSetError(GL_OUT_OF_MEMORY);
    return 0;
  }
  state.current = *link = cache.shaders.back().get();
  state.current->state = wanted;
  return 0;
}

void __TavikRehashUSProgCache(ContextRecord* ctx, std::uint32_t added) {
  rehash(ctx->chipContext.pixelShader->cache, added);
}

int __TavikDeleteAllUSProgs(ContextRecord* ctx) {
  PixelShaderState* state = ctx->chipContext.pixelShader;
  if (!state) return 0;
  for (const auto& shader : state->cache.shaders) {
    __TavikClearUSProgram(ctx, shader.get());
    releaseShaderRecord(ctx, *shader);
  }
  state->cache.shaders.clear();
  state->cache.buckets.clear();
  state->store.pairsUsed = state->store.texturesUsed = 0;
  state->current = nullptr;
  return 0;
}

void __TavikClearUSProgram(ContextRecord* ctx, CompiledPixelShader* shader) {
  releaseMicrocode(*shader);
  for (CompiledLayout& layout : shader->layout) layout.configurationLoaded = layout.placed = false;
  if (ctx && ctx->chipContext.pixelShader) forget(*ctx->chipContext.pixelShader, shader);
}
}
