// What the chip's context calls of routines that are not built yet. Most of them write packets for features that no
// context can have switched on without the same code; those that must not be missed write the plainest state there is.
#include "client/chip/geometry_state.h"
#include "client/chip/pixel_state.h"
#include "client/chip/register_rows.h"
#include "client/chip/texture_units.h"
#include "client/chip/transform_path.h"
#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/pending/pending.h"
#include "client/shaders/fragment/compiled.h"
#include "client/shaders/fragment/pixel_shader.h"

extern "C" {

#define NOTHING_TO_DO(routine) \
  PENDING void routine(ContextRecord*) {}
NOTHING_TO_DO(__TavikAAStippleDestroy)
NOTHING_TO_DO(__TavikCheckForTexCachePartitioning)
NOTHING_TO_DO(__TavikDeleteAllUSProgs)
NOTHING_TO_DO(__TavikILPixelShaderInitialize)
NOTHING_TO_DO(__TavikInitZFillPass)
NOTHING_TO_DO(__TavikLoadAllCachedPSProgInstToHwRegs)
NOTHING_TO_DO(__TavikLoadCurrentPixelShader)
NOTHING_TO_DO(__TavikPSCWrite)
NOTHING_TO_DO(__TavikPixelMapAllocate)
NOTHING_TO_DO(__TavikPixelMapDestroy)
NOTHING_TO_DO(__TavikPixelShaderInitialize)
NOTHING_TO_DO(__TavikTCLDestroyResidentShaderList)
NOTHING_TO_DO(__TavikTCLInitVertexCache)
NOTHING_TO_DO(__TavikTCLPickProcs)
NOTHING_TO_DO(__TavikTCLUpdateAOS)
NOTHING_TO_DO(__TavikTCLUpdateCurrentState)
NOTHING_TO_DO(__TavikTCLWritePointSpriteData)
NOTHING_TO_DO(__TavikTCLWriteUserClipPlaneData)
NOTHING_TO_DO(__TavikTCLWriteVertexShaderData)
NOTHING_TO_DO(__TavikGLSLVertexShaderWriteData)
NOTHING_TO_DO(__TavikUpdateBlendAlphaTestOpt)
NOTHING_TO_DO(__TavikUpdateEarlyZState)
NOTHING_TO_DO(__TavikUpdateHiZEnable)
NOTHING_TO_DO(__TavikZFillPassCheckIfBatchable)
NOTHING_TO_DO(__ZOXTCLFFXFreeHashTable)
NOTHING_TO_DO(__ZOXTCLWriteFFXData)
NOTHING_TO_DO(__glZOXAppendOptsToRendererString)
NOTHING_TO_DO(__glZOXDestroyInternalShaders)
NOTHING_TO_DO(__glZOXTCLCleanupTIMMO)
NOTHING_TO_DO(__glZOXTCLFreeVertexCache)
NOTHING_TO_DO(__glZOXTCLInitializeTIMMO)
NOTHING_TO_DO(DirtyAllPixelShaders)

PENDING void __ZOXTCLFFXInit(ContextRecord*, std::uint32_t) {}
PENDING void __TavikLoadCachedPSProgToHwRegs(ContextRecord*, std::uint32_t) {}
PENDING int __TavikLoadLargePSProgToHwRegs(ContextRecord*, int) { return 0; }
PENDING void __TavikClearUSProgram(ContextRecord*, CompiledPixelShader* shader) { releaseMicrocode(*shader); }
PENDING void __TavikLoadPixelShaderProgram(ContextRecord*, CompiledPixelShader*) {}
PENDING void __TavikILProgramPixelShader(ContextRecord*, int) {}
PENDING std::uint32_t* __QuiskLoadPixelShader(std::uint32_t* out, CompiledPixelShader*, int) { return out; }
PENDING void __TavikGLSLFSLoadParameters(ContextRecord*, int) {}
PENDING void __TavikColorTableDestroy(ContextRecord*, ColorTableRecord*) {}
PENDING void __glZOXProgramNullPixelShader(ContextRecord*, int, int) {}
PENDING void __glZOXDestroyDrawablePrivateShaders(GLDrawable*) {}
PENDING void __glInitStencil8Low(StencilBufferRecord*, ContextRecord*) {}

// No texture unit is on.
PENDING void __TavikWriteTextureUnitRegisters(ContextRecord* ctx, std::uint32_t) {
  if (PacketWriter out(ctx, 2); out) out.reg(REG_TEXTURE_ENABLE, 0);
}

PENDING std::uint32_t* __TavikZFillPassSendColorMask(ContextRecord* ctx, std::uint32_t* out) {
  return writeRow(ctx->chipContext.shadow, out, REG_COLOR_MASK);
}

// The viewport as GL has it, the scissor round the whole drawable.
PENDING void __TavikComputeViewportRegs(ContextRecord* ctx) {
  const ViewportAttribs& viewport = ctx->attribs.viewport;
  const float words[] = {viewport.scale[0],          viewport.centerRelative[0], viewport.scale[1],
                         viewport.centerRelative[1], viewport.scale[2],          viewport.centerZ};
  for (std::uint32_t i = 0; i < 6; i++)
    if (ctx->chipContext.shadow.change(REG_VIEWPORT + 4 * i, 0xFFFFFFFF, std::bit_cast<std::uint32_t>(words[i])))
      ctx->chipContext.shadow.hwDirty |= HW_VIEWPORT;
}

PENDING int __TavikComputeScissorRect(ContextRecord* ctx) {
  const GLDrawable* drawable = ctx->entry.draw;
  if (!drawable) return 0;
  const auto corner = [&](int x, int y) {
    const std::int32_t bias = drawable->chip.bias();
    return static_cast<std::uint32_t>(x + bias) | static_cast<std::uint32_t>(y + bias) << 13;
  };
  RegisterShadow& shadow = ctx->chipContext.shadow;
  const bool topLeft = shadow.change(REG_SCISSOR, 0x3FFFFFF, corner(0, 0));
  return shadow.change(REG_SCISSOR + 4, 0x3FFFFFF, corner(drawable->width - 1, drawable->height - 1)) || topLeft;
}
}
