// The chip's part in making a context current, reloading its vertex state and destroying it.
#include <utility>

#include "client/chip/accum/accum_procs.h"
#include "client/chip/buffers/depth_words.h"
#include "client/chip/texture_chip_state.h"
#include "client/chip/texture_units.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/register_fields.h"
#include "client/context/chip/transform_path.h"
#include "client/context/context.h"
#include "client/context/entry/device.h"
#include "client/context/entry/drawable.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/context/timmo/routines.h"
#include "client/shaders/vertex/il_program.h"
#include "client/shaders/vertex/optimizer.h"
#include "client/state/stages.h"

namespace {

void installDepthProcs(ContextRecord* ctx, const GLModes& modes) {
  BufferRecords& buffers = ctx->entry.buffers;
  if (modes.stencilSize > 0) {
    buffers.stencil.fetch = __TavikStencilFetch;
    buffers.stencil.store = __TavikStencilStore;
  }
  if (modes.depthSize <= 0) return;
  const bool shallow = modes.depthSize == 16;
  buffers.depth.pick = __TavikPickSWDepthFuncs;
  buffers.depth.fetch = shallow ? __TavikDepthFetch16 : __TavikDepthFetch;
  buffers.depth.store = shallow ? __TavikDepthStoreALWAYS16 : __TavikDepthStoreALWAYS;
}

void installAccumProcs(ContextRecord* ctx, const GLModes& modes) {
  if (modes.accumBits() <= 0 || ctx->options.softwareRendering) return;
  AccumBufferRecord& accum = ctx->entry.buffers.accum;
  accum.pick = __TavikAccumPick;
  accum.pick(ctx, &accum);
}

// The chip can fetch arrays of these types, with 1 to 4 components, without conversion.
void setDirectFormats(std::uint8_t* formats) {
  for (GLenum type = GL_BYTE; type <= GL_DOUBLE; type++) {
    const bool direct = type <= GL_UNSIGNED_SHORT || type == GL_FLOAT;
    for (GLenum size = 0; size < 5; size++) formats[(type - GL_BYTE) * 5 + size] = direct && size > 0;
  }
}

void pickDispatch(ContextRecord* ctx) {
  if (ctx->options.hardwareTransform) {
    __glZOXTCLInitializeTIMMO(ctx);
    setDirectFormats(ctx->vertex.arrays.directFormat);
  }
  // With software transform, the next validation decides whether the chip's entries are installed again.
  if (ctx->options.hardwareTransform && !ctx->path.softwareTransform) {
    if (__glBuffersHWRenderable(ctx) && ctx->chip.pickProcTable) ctx->chip.pickProcTable(ctx);
    __TavikTCLPickProcs(ctx);
  } else if (!ctx->lists.compiling) {
    __glSetCurrentDispatch(ctx, ctx->dispatch.currentDispatch);
    ctx->dispatch.currentDispatch->pickState = 0;
  }
}

void writeCacheControl(ContextRecord* ctx, std::uint32_t color, std::uint32_t depth) {
  // A context that is not current has no command buffer. It invalidated the caches when it was released.
  if (ctx->options.softwareRendering || !ctx->chipContext.commands.buffer) return;
  PacketWriter out(ctx, 4);
  if (out) out.reg(REG_COLOR_CACHE, color).reg(REG_DEPTH_CACHE, depth);
}

}  // namespace

extern "C" {

std::size_t TavikTextureStateSize() { return sizeof(TextureChipState); }

void __TavikMakeCurrent(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  GLDrawable* drawable = ctx->entry.draw;
  const GLModes& modes = *drawable->modes;
  if (modes.stencilSize > 0) __glInitStencil8Low(&ctx->entry.buffers.stencil, ctx);
  chip.zFill.batching = false;
  chip.shadow.scissorWriter =
      drawable->chip.twoGpu.ownScissors() ? __TavikWriteScissorRegistersMDorna : __TavikWriteScissorRegisters;
  ctx->limits.drawBufferSlots = 4;
  ctx->limits.drawBuffers = drawable->multisampleMode ? 1 : 4;
  pickDispatch(ctx);
  if (drawable->update) drawable->update(drawable, ctx);
  installDepthProcs(ctx, modes);
  installAccumProcs(ctx, modes);
  ctx->path.applicationFastPath = drawable->options.fastPath && ctx->options.hardwareTransform;
  markDirty(ctx);
  __TavikWriteZeroRegisters(ctx, REG_TEXTURE_CACHE >> 2, 1);
  __glZOXProgramNullPixelShader(ctx, clampsColors(ctx), 15);
  if (ctx->misc.sharing && chip.texCachePartitioning) __TavikCheckForTexCachePartitioning(ctx);
}

void __TavikLoseCurrent(ContextRecord* ctx) {
  __TavikTCLUncompleteTIMMOBuffer(ctx, TIMMO_SUSPEND);
  if (ctx->options.hardwareTransform) __TavikTCLDestroyResidentShaderList(ctx);
}

void __TavikDestroyContext(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  if (ctx->vertexPrograms.optimizer) PvsOptDestroy(std::exchange(ctx->vertexPrograms.optimizer, nullptr));
  __TavikAAStippleDestroy(ctx);
  __TavikPixelMapDestroy(ctx);
  __TavikDeleteAllUSProgs(ctx);
  __ZOXTCLFFXFreeHashTable(ctx);
  for (ColorTableRecord& table : ctx->pixel.colorTable) __TavikColorTableDestroy(ctx, &table);
  __glZOXDestroyInternalShaders(ctx);
  __TavikPixelShaderDestroy(ctx);
  ctx->imports.free(chip.pump.begin);
  chip.pump = {};
}

void __TavikTCLDestroyContext(ContextRecord* ctx) {
  __glZOXTCLFreeVertexCache(ctx);
  TransformPath& path = ctx->chipContext.path;
  for (std::uint32_t** const kept : {&path.restart, &path.firstVertex})
    ctx->imports.free(std::exchange(*kept, nullptr));
  path.restartCapacity = path.firstVertexCapacity = 0;
  destroyTimmo(ctx);
}

void __TavikTCLReloadVertexState(ContextRecord* ctx) {
  __TavikTCLUpdateCurrentState(ctx);
  if (ctx->attribs.enables.clipPlaneEnables) __TavikTCLWriteUserClipPlaneData(ctx);
  ctx->chipContext.vertexControlDirty = true;
  const bool shader = vertexShaderInUse(ctx);
  if (vertexStage(ctx) == VertexStage::glsl) {
    __TavikGLSLVertexShaderWriteData(ctx);
  } else if (shader && ctx->options.ilVertexShader) {
    // A command buffer can end inside a draw, whose streams are already selected. So the same program is loaded again:
    // activating it would select them a second time.
    const bool again = ctx->chipContext.commands.loadingContext;
    ILVertexProgram* program = ctx->vertexPrograms.currentIl;
    if (program && again && ctx->chip.il.loadVertex)
      ctx->chip.il.loadVertex(ctx, program);
    else if (program && ctx->chip.il.activateVertex)
      ctx->chip.il.activateVertex(ctx, program, program->inputCount);
  } else if (shader) {
    __TavikTCLWriteVertexShaderData(ctx);
  }
  __ZOXTCLWriteFFXData(ctx);
}

void __TavikFlushCaches(ContextRecord* ctx) { writeCacheControl(ctx, COLOR_CACHE_FLUSH, DEPTH_CACHE_FLUSH); }
void __TavikInvalidateCaches(ContextRecord* ctx) {
  writeCacheControl(ctx, COLOR_CACHE_INVALIDATE, DEPTH_CACHE_INVALIDATE);
}
void __TavikProgrammableSwapEffect(ContextRecord*) {}
}
