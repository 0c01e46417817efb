// Can the chip's vertex engine draw the present state? If not, the generic pipeline transforms the vertices and the
// chip only draws what it is handed; the way back leads through here too.
#include "client/chip/arrays/validation.h"
#include "client/core/context.h"
#include "client/entry/drawable.h"
#include "client/entry/framebuffer_objects.h"
#include "client/entry/texture_memory.h"
#include "client/shaders/vertex/ffx_state.h"
#include "client/shaders/vertex_programs/il_variant.h"
#include "client/state/shared_objects.h"
#include "client/vertex/vertex_pipeline.h"

static bool fills(const ContextRecord* ctx) {
  return ctx->attribs.polygon.frontMode == GL_FILL || ctx->attribs.polygon.backMode == GL_FILL;
}

bool stippled(const ContextRecord* ctx) {
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  return (enabled[ENABLE_LINE_STIPPLE] && ctx->attribs.line.stipplePattern != 0xFFFF) ||
         (enabled[ENABLE_POLYGON_STIPPLE] && fills(ctx) && ctx->misc.raster.stippleHasHoles);
}

namespace {

bool programmable(const ContextRecord* ctx) { return ctx->attribs.enables.flags[ENABLE_FRAGMENT_PROGRAMMABLE]; }

bool multisampled(const ContextRecord* ctx) { return ctx->entry.draw && ctx->entry.draw->multisampled(); }

// Primitives that the chip draws through a texture of its own.
bool needsEmulation(const ContextRecord* ctx) {
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  if (enabled[ENABLE_POINT_SMOOTH]) return true;
  if (programmable(ctx)) return false;
  if (enabled[ENABLE_LINE_SMOOTH] && ctx->options.smoothLineEmulation && !multisampled(ctx)) return true;
  return stippled(ctx);
}

bool programsRefused(ContextRecord* ctx) {
  const bool vertexRefused = ctx->glsl.vertexShader ? !vertexStageRunsOnChip(ctx) : vertexShaderRefused(ctx);
  return vertexRefused || fragmentStageRefused(ctx);
}

bool buffersRefused(const ContextRecord* ctx) {
  const EnableFlags& enabled = ctx->attribs.enables.flags;
  const ColorBufferRecord* color = ctx->procs.drawBufferRecord[0];
  const bool wide = color && (color->isFloat || color->bitsPerPixel > 32);
  if (wide && (enabled[ENABLE_ALPHA_TEST] || enabled[ENABLE_BLEND] || enabled[ENABLE_FOG_IN_EFFECT])) return true;
  if (!enabled[ENABLE_STENCIL_TEST]) return false;
  const StencilAttribs& stencil = ctx->attribs.stencil;
  const PolygonAttribs& polygon = ctx->attribs.polygon;
  const bool same = stencil.func[0] == stencil.func[1] && stencil.ref[0] == stencil.ref[1] &&
                    stencil.fail[0] == stencil.fail[1] && stencil.depthFail[0] == stencil.depthFail[1] &&
                    stencil.depthPass[0] == stencil.depthPass[1];
  // Lines and points have no back, so the chip would take the front's test for both.
  if (!same && (polygon.frontMode != GL_FILL || polygon.backMode != GL_FILL)) return true;
  return stencil.stencilFlags & 0x18;
}

bool needsSoftware(ContextRecord* ctx) {
  return ctx->misc.renderMode != GL_RENDER || !__glBuffersHWRenderable(ctx) ||
         ctx->vertexPrograms.ffx.tooLong || texturesRefused(ctx) || programsRefused(ctx) || buffersRefused(ctx);
}

}  // namespace

bool texturesRefused(ContextRecord* ctx) {
  if (!ctx->texture.resident && !multisampled(ctx)) return true;
  const int units = std::min(ctx->misc.enables.textureUnitsInUse, textureUnitSlots);
  for (int unit = 0; unit < units; unit++) {
    TextureObject* texture = ctx->texture.unit[unit].current;
    if (!texture) continue;
    if (limitsLevels(texture)) return true;
    if (__glZOXPuntNPOTtextureToSW(ctx, texture)) return true;
  }
  return needsEmulation(ctx) && (ctx->misc.enables.aaStippleFlags & AA_STIPPLE) && ctx->chipContext.stippleUnit < 0;
}

bool limitsLevels(const TextureObject* texture) {
  const TexParameters& p = texture->parameters;
  return texture->levels[p.clampedBaseLevel].border || p.minLod != -1000 || p.maxLod != 1000;
}

extern "C" int __TavikTCLPunt(ContextRecord* ctx) {
  ChipContext& chip = ctx->chipContext;
  bool& software = ctx->path.softwareTransform;
  if (needsSoftware(ctx)) {
    if (software) return 1;
    chip.passThrough = true;
    chip.programMemory.fixedFunctionLost = true;
    __TavikUpdateDeferredState(ctx);
    ctx->procs.applyColor(ctx);
    ctx->vertex.cache.count = 0;
    chip.path.vertexCacheMode = false;
    software = true;
    return 1;
  }
  if (!software) return 0;
  chip.path.validatingFromDraw = false;
  software = false;
  chip.passThrough = false;
  chip.path.formatChanged = true;
  if (!ctx->glsl.vertexShader && !vertexShaderInUse(ctx)) {
    // A program made for inputs of before would be kept, and found again whenever the state is this one.
    deriveVertexInputs(ctx);
    (ctx->options.ilVertexShader ? __glZOXTCLFFXValidate : __TavikTCLFFXValidate)(ctx);
  }
  if (software) return 1;
  if (ctx->chip.reloadVertexState) ctx->chip.reloadVertexState(ctx);
  // What changed meanwhile only the processor has heard of.
  if (vertexShaderInUse(ctx)) {
    queueGroup(ctx, DIRTY_VERTEX_PROGRAM);
    ctx->dirty.dirtyVertexProgramParts |= VERTEX_PROGRAM_BINDING;
  }
  return 0;
}
