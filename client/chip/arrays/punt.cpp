// Switches between the chip's vertex engine and the software transform, as fallbacks.h decides.
#include "client/chip/fallbacks.h"
#include "client/chip/programs/aa_stipple.h"
#include "client/context/chip/chip_context.h"
#include "client/context/chip/validation.h"
#include "client/context/context.h"
#include "client/context/shaders/ffx_state.h"
#include "client/shaders/vertex_programs/il_variant.h"
#include "client/state/stages.h"

namespace {

// The vertex engine or the software transform, whichever is in use, also clips, and draws polygons as lines and points.
void markGeometry(ContextRecord* ctx) {
  ctx->dirty.dirtyClipPlanes = CLIP_PLANES_ALL;
  queueGroup(ctx, DIRTY_CLIP_PLANES);
  queueGroup(ctx, DIRTY_POLYGON);
}

}  // namespace

extern "C" int __TavikTCLPunt(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  bool& software = ctx->path.softwareTransform;
  if (ctx->misc.enables.aaStippleFlags & AA_STIPPLE) __TavikAAStippleValidate(ctx);
  if (chooseFallbacks(ctx).softwareTransform) {
    if (software) return 1;
    chip.passThrough = true;
    chip.programMemory.fixedFunctionLost = true;
    __TavikUpdateDeferredState(ctx);
    ctx->procs.applyColor(ctx);
    ctx->vertex.cache.count = 0;
    chip.path.vertexCacheMode = false;
    software = true;
    // If the hardware path was never in use, its group routines are still installed. They would load the application's
    // program.
    __TavikInitHardwareStateMachineNonTCL(ctx);
    endPointSprites(ctx);  // transformed vertices carry all their coordinates
    markGeometry(ctx);
    return 1;
  }
  if (!software) return 0;
  software = false;
  markGeometry(ctx);
  chip.passThrough = false;
  chip.path.formatChanged = true;
  if (ctx->chip.reloadVertexState) ctx->chip.reloadVertexState(ctx);
  // Changes of the vertex program during the fallback have reached only the software transform.
  if (vertexShaderInUse(ctx)) {
    queueGroup(ctx, DIRTY_VERTEX_PROGRAM);
    ctx->dirty.dirtyVertexProgramParts |= VERTEX_PROGRAM_BINDING;
  }
  return 0;
}
