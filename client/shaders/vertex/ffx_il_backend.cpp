// Fixed-function programs in IL: output registers, and loading of constants and code.
#include <algorithm>
#include <bit>

#include "client/context/chip/program_routines.h"
#include "client/context/context.h"
#include "client/shaders/vertex/ffx.h"
#include "client/shaders/vertex/ffx_cache.h"
#include "client/state/stages.h"

extern "C" {

void __glZOXTCLFFXDumpProgram(ContextRecord*, FfxProgram*) {}

// The two header tokens have to be the first in the stream, so this runs before an encoder appends
// its instructions; __glZOXTCLFFXEndProgram closes the stream with IL_END.
void __glZOXTCLFFXStartProgram(ContextRecord* ctx, FfxProgram* program) {
  for (const std::uint32_t token : {ilVersionToken, ilVertexHeader}) ilAppend(program->il->stream, ctx, token);
}

void __glZOXTCLFFXEndProgram(ContextRecord* ctx, FfxProgram* program) { ilAppend(program->il->stream, ctx, IL_END); }

void __glZOXTCLFFXSetupOVM(ContextRecord*, FfxProgram* program, std::uint32_t, std::uint32_t*) {
  constexpr std::int32_t registers[FFX_OUTPUTS] = {0, 0, 0, 0, 1, 0, 1, 0, 1, 2, 3, 4, 5, 6, 7};
  std::ranges::copy(registers, program->outputs);
}

// Usage bits are cleared first, so constants of an earlier load don't stay marked. With a null
// `values` the counts are still set, but no constant is marked or written.
void __glZOXTCLFFXLoadConstants(ContextRecord* ctx, FfxCacheEntry* entry) {
  ILVertexProgram& program = *entry->program->il;
  std::ranges::fill(program.constantUsage, 0);
  program.constantCount = entry->constantCount;
  program.inputCount = entry->vertexInputs;
  float mvp[16];
  const float* values = entry->constants;
  // The matrix comes straight from the context in this case, and the entry's constant cache is
  // neither updated nor read.
  if (entry->onlyMvp) {
    ffxCopyMatrixConstant(ctx->vertexPrograms.ffx.columns, mvp, ctx->vertex.transform.modelview[0]->mvp.m, 0);
    values = mvp;
  } else {
    __ZOXTCLFFXUpdateConstantCache(ctx, entry);
  }
  for (std::uint32_t i = 0; values && i < entry->constantCount; ++i) {
    // One bit per constant: constant 37 sets bit 5 of word 1.
    program.constantUsage[i / 32] |= 1u << i % 32;
    // The bits are kept, not the numeric value: 1.0f is stored as 0x3f800000.
    std::transform(values + 4 * i, values + 4 * i + 4, program.constants[i],
                   [](float value) { return std::bit_cast<std::uint32_t>(value); });
  }
}

void __glZOXTCLFFXLoadProgram(ContextRecord* ctx, FfxCacheEntry* entry) {
  // While a vertex shader is in use, the fixed-function program is loaded only in pass-through
  // mode.
  if (vertexShaderInUse(ctx) && !ctx->chipContext.passThrough) return;
  if (ctx->chip.il.loadVertex && entry->program->il) ctx->chip.il.loadVertex(ctx, entry->program->il);
}
}
