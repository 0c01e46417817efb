// Constants that the driver sets in pixel shaders, by their numbers in the IL.
#include <bit>

#include "client/context/chip/hook_routines.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/pixel_shader_state.h"
#include "client/context/context.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/context/state/shared_objects.h"
#include "client/shaders/fragment/compile/constants.h"
#include "client/shaders/fragment/program.h"

namespace {

bool usesFloats(const ContextRecord* ctx) { return ctx->chipContext.flags & CHIP_QUISK; }

}  // namespace

extern "C" {

void __TavikSetPixelShaderConstant(ContextRecord* ctx, ProgramPrivateData* program, int base, int first,
                                   const float (*values)[4], int count, int remap) {
  PixelShaderState* state = ctx->chipContext.pixelShader;
  if (!state) return;
  CompiledPixelShader* shader = program ? &program->shader : programShaderInUse(ctx);
  if (!shader) shader = state->current;
  if (!shader) return;
  // The CPU runs only the application's program: the driver's own shaders must not change its constants.
  ILVirtualMachine* const machine = shader == programShaderInUse(ctx) ? ctx->soft.il.fragment : nullptr;
  const FSScanState* scan = remap && shader->owner ? &shader->owner->scan : nullptr;
  for (int i = 0; i < count; i++) {
    const auto number = static_cast<unsigned>(first + i);
    const bool moved = scan && scan->usesConstant(number);
    const unsigned slot = moved ? scan->constantSlot(number) : static_cast<unsigned>(base + i);
    const float* v = values[i];
    if (slot >= fragmentConstants || !(shader->usedConstants >> slot & 1)) continue;
    __TavikFSSetConstantSlot(shader, slot, v[0], v[1], v[2], v[3], usesFloats(ctx));
    if (machine)
      __glSetILConstFloat(ctx, machine, first + i, std::bit_cast<std::uint32_t>(v[0]),
                          std::bit_cast<std::uint32_t>(v[1]), std::bit_cast<std::uint32_t>(v[2]),
                          std::bit_cast<std::uint32_t>(v[3]));
  }
  shader->constantsCopied = false;
}

// A changed constant takes effect in the current program at once, without compiling or activating it again.
void __TavikSetGlobalFSConstantsFast(ContextRecord* ctx) {
  const SharedObjects shared(ctx);
  const FragmentShaderConstant* constants = ctx->fragmentPrograms.globalConstants;
  CompiledPixelShader* shader = ctx->chipContext.pixelShader ? programShaderInUse(ctx) : nullptr;
  if (!constants || !shader || !shader->owner) return;
  const ProgramPrivateData& record = *shader->owner;
  bool changed = false;
  for (unsigned i = 0; i < 8; i++) {
    if (record.localConstantMask >> i & 1 || !constants[i].set || !record.scan.usesConstant(i)) continue;
    const float* v = constants[i].value;
    const unsigned slot = record.scan.constantSlot(i);
    changed |= __TavikFSSetConstantSlot(shader, slot, v[0], v[1], v[2], v[3], usesFloats(ctx)) != 0;
  }
  if (!changed) return;
  shader->constantsCopied = false;
  __TavikLoadPixelShaderProgram(ctx, shader);
  sendPixelShader(ctx, 0);
}

// Vertex programs get their constants from their own loaders.
void __TavikSetVertexShaderConstant(ContextRecord*) {}
}
