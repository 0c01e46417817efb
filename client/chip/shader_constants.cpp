// Constants of pixel shaders that the driver sets, by the numbers that the shaders' tokens have.
#include <bit>

#include "client/chip/hook_routines.h"
#include "client/chip/packets.h"
#include "client/core/context.h"
#include "client/shaders/fragment/constants.h"
#include "client/shaders/fragment/pixel_shader.h"
#include "client/shaders/fragment/pixel_shader_state.h"
#include "client/shaders/fragment/program.h"

extern "C" {

void __TavikSetPixelShaderConstant(ContextRecord* ctx, ProgramPrivateData* program, int base, int first,
                                   const float (*values)[4], int count, int remap) {
  PixelShaderState* state = ctx->chipContext.pixelShader;
  if (!state) return;
  CompiledPixelShader* shader = program ? &program->shader : programShaderInUse(ctx);
  if (!shader) shader = state->current;
  const FSScanState* scan = remap && shader->owner && &shader->owner->shader == shader ? &shader->owner->scan : nullptr;
  const bool floats = ctx->chipContext.flags & CHIP_QUISK;
  for (int i = 0; i < count; i++) {
    const auto number = static_cast<unsigned>(first + i);
    if (number >= fragmentConstants) break;
    const unsigned slot = scan && scan->mapped[number] ? scan->constantRegister[number] & ~neutralConstant
                                                       : static_cast<unsigned>(base + i);
    const float* v = values[i];
    if (slot >= fragmentConstants || !(shader->usedConstants >> slot & 1)) continue;
    __TavikFSSetConstantSlot(shader, slot, v[0], v[1], v[2], v[3], floats);
    if (ctx->soft.il.fragment)
      __glSetILConstFloat(ctx, ctx->soft.il.fragment, first + i, std::bit_cast<std::uint32_t>(v[0]),
                          std::bit_cast<std::uint32_t>(v[1]), std::bit_cast<std::uint32_t>(v[2]),
                          std::bit_cast<std::uint32_t>(v[3]));
  }
  shader->constantsCopied = false;
}

// Vertex programs get their constants from their own loaders.
void __TavikSetVertexShaderConstant(ContextRecord*) {}
}
