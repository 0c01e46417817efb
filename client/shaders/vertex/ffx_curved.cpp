#include "client/shaders/vertex/ffx_curved.h"

#include "client/chip/hook_routines.h"
#include "client/core/context.h"

void ffxUsePlainLoaders(ContextRecord* ctx) {
  FfxState& state = ctx->vertexPrograms.ffx;
  if (!state.curvedLoaders) return;
  state.curvedLoaders = false;
  state.cache.current = nullptr;
  state.curved = nullptr;
  const bool stubs = ctx->options.preTransformStubs;
  ctx->chip.ffx.loadProgram = stubs ? __TavikLoadProgram_StubPreTCL : __TavikLoadProgram;
  ctx->chip.ffx.loadConstants = stubs ? __TavikLoadConstants_StubPreTCL : __TavikLoadConstants;
}

void ffxChooseLoaders(ContextRecord* ctx, FfxCacheEntry*) { ffxUsePlainLoaders(ctx); }

extern "C" void __TavikTCLFreeHosShaderControl(HosShaderControl*) {}
