// Cache of pixel shaders for fixed-function state, with that state as the key.
#include <new>
#include <utility>

#include "client/context/chip/pixel_shader_state.h"
#include "client/context/context.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/shaders/fragment/driver_programs/ffx_pixel.h"
#include "client/shaders/fragment/program.h"

namespace {

constexpr std::size_t maxCachedShaders = 1025;
void forget(PixelShaderState& state, const CompiledPixelShader* shader) {
  if (state.storeOwner == shader) state.storeOwner = nullptr;
  if (state.constantsOwner == shader) state.constantsOwner = nullptr;
  std::erase(state.store.placed, shader);
}

}  // namespace

void startCache(PixelShaderCache& cache) {
  cache.byState.clear();
  cache.shaders.clear();
  cache.shaders.push_back(std::make_unique<CompiledPixelShader>());
  CompiledPixelShader& shader = *cache.shaders[0];
  __TavikProgramNullShaderInput(nullptr, &shader.layout[LAYOUT_PLAIN].output);
  cache.byState[shader.state] = &shader;
}

void releaseShaderRecord(ContextRecord* ctx, CompiledPixelShader& shader) {
  ProgramPrivateData* owner = shader.owner;
  if (!owner || &owner->shader == &shader) return;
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
  if (const auto found = cache.byState.find(wanted); found != cache.byState.end()) {
    state.current = found->second;
    return state.current->owner != nullptr;  // the default shader is not compiled at first
  }
  try {
    if (cache.shaders.size() >= maxCachedShaders) {
      __TavikDeleteAllUSProgs(ctx);
      __TavikPixelShaderInitialize(ctx);
    }
    cache.shaders.push_back(std::make_unique<CompiledPixelShader>());
    cache.shaders.back()->state = wanted;
    cache.byState.emplace(wanted, cache.shaders.back().get());
  } catch (const std::bad_alloc&) {
    __glSetError(GL_OUT_OF_MEMORY);
    return 0;
  }
  state.current = cache.shaders.back().get();
  return 0;
}

int __TavikDeleteAllUSProgs(ContextRecord* ctx) {
  PixelShaderState* state = ctx->chipContext.pixelShader;
  if (!state) return 0;
  for (const auto& shader : state->cache.shaders) {
    __TavikClearUSProgram(ctx, shader.get());
    releaseShaderRecord(ctx, *shader);
  }
  state->cache.shaders.clear();
  state->cache.byState.clear();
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
