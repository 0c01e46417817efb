// What the chip's context calls of routines that are not built yet. Most of them write packets for features that no
// context can have switched on without the same code; those that must not be missed write the plainest state there is.
#include <iterator>
#include <memory>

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
#include "client/shaders/fragment/pixel_shader_state.h"
#include "client/shaders/fragment/program.h"

extern "C" {

#define NOTHING_TO_DO(routine) \
  PENDING void routine(ContextRecord*) {}
NOTHING_TO_DO(__TavikAAStippleDestroy)
NOTHING_TO_DO(__TavikILPixelShaderInitialize)
NOTHING_TO_DO(__TavikInitZFillPass)
NOTHING_TO_DO(__TavikPixelMapAllocate)
NOTHING_TO_DO(__TavikPixelMapDestroy)
NOTHING_TO_DO(__TavikTCLDestroyResidentShaderList)
NOTHING_TO_DO(__TavikTCLInitVertexCache)
NOTHING_TO_DO(__TavikTCLUpdateAOS)
NOTHING_TO_DO(__TavikTCLWritePointSpriteData)
NOTHING_TO_DO(__TavikTCLWriteUserClipPlaneData)
NOTHING_TO_DO(__TavikTCLWriteVertexShaderData)
NOTHING_TO_DO(__TavikGLSLVertexShaderWriteData)
NOTHING_TO_DO(__TavikZFillPassCheckIfBatchable)
NOTHING_TO_DO(__ZOXTCLFFXFreeHashTable)
NOTHING_TO_DO(__ZOXTCLWriteFFXData)
NOTHING_TO_DO(__glZOXAppendOptsToRendererString)
NOTHING_TO_DO(__glZOXDestroyInternalShaders)
NOTHING_TO_DO(__glZOXTCLCleanupTIMMO)
NOTHING_TO_DO(__glZOXTCLFreeVertexCache)
NOTHING_TO_DO(__glZOXTCLInitializeTIMMO)

PENDING void __ZOXTCLFFXInit(ContextRecord*, std::uint32_t) {}
// The plainest shader that there is: the colour of the vertices, for any state.
PENDING void __TavikILProgramPixelShader(ContextRecord* ctx, int) {
  if (__TavikCheckToSeeIfUSProgExists(ctx)) return;
  static constexpr std::uint32_t tokens[] = {1, 0x10102, 0x1FF0016, 0x120000, 71, 0x170000, 0x120000, 40};
  const FSTranslateRequest request = {
      .tokens = tokens,
      .tokenCount = std::size(tokens),
      .microcodeFormat = ctx->chipContext.flags & CHIP_QUISK ? FS_FORMAT_QUISK : FS_FORMAT_TAVIK,
  };
  const auto scan = std::make_unique<FSScanState>();
  const auto work = std::make_unique<FSTranslateState>();
  CompiledPixelShader* shader = ctx->chipContext.pixelShader->current;
  shader->owner = static_cast<ProgramPrivateData*>(ctx->imports.calloc(1, __TavikProgramPrivateDataSize(ctx)));
  __TranslateILtoTavikFS(ctx, scan.get(), work.get(), &request, shader);
  __TavikAdjustPixelShaderInput(ctx, 0);
}
PENDING void __TavikGLSLFSLoadParameters(ContextRecord*, int) {}
PENDING void __TavikColorTableDestroy(ContextRecord*, ColorTableRecord*) {}
PENDING void __glZOXProgramNullPixelShader(ContextRecord*, int, int) {}
PENDING void __glZOXDestroyDrawablePrivateShaders(GLDrawable*) {}
PENDING void __glInitStencil8Low(StencilBufferRecord*, ContextRecord*) {}


PENDING std::uint32_t __TavikZFillPassRecordDraw(ContextRecord*, std::uint32_t*, std::uint32_t) { return 0; }
PENDING int __glZOXPuntNPOTtextureToSW(ContextRecord*, TextureObject*) { return 0; }

PENDING std::uint32_t* __TavikZFillPassSendColorMask(ContextRecord* ctx, std::uint32_t* out) {
  return writeRow(ctx->chipContext.shadow, out, REG_COLOR_MASK);
}
}
