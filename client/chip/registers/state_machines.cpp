// The routines that validation runs for dirty state groups. Most write into the register shadow, which emission.cpp
// emits.
#include <span>

#include "client/chip/fragments/pixel_state.h"
#include "client/chip/geometry/geometry_state.h"
#include "client/chip/immediate/entries.h"
#include "client/chip/texture_units.h"
#include "client/context/chip/imaging_tables.h"
#include "client/context/chip/transform_path.h"
#include "client/context/chip/validation.h"
#include "client/context/context.h"
#include "client/context/shaders/ffx_state.h"
#include "client/context/shaders/pixel_shader.h"
#include "client/state/stages.h"

namespace {

struct GroupRoutine {
  int group;
  void (*update)(ContextRecord* ctx);
};

constexpr GroupRoutine common[] = {
    {groupNumber(DIRTY_LINE), __TavikUpdateLineState},                 // width, and the pattern's scale and beginning
    {groupNumber(DIRTY_POLYGON), __TavikUpdatePolygonState},           // fill modes and offsets
    {groupNumber(DIRTY_POINT), __TavikUpdatePointState},               // sizes and sprites
    {groupNumber(DIRTY_PIXEL), __TavikUpdatePixelState},               // tables of the imaging subset
    {groupNumber(DIRTY_FOG), __TavikUpdateFogState},                   // colour, and the routing of the fog coordinate
    {groupNumber(DIRTY_TEXTURE), __TavikUpdateTextureState},           // the units' textures, filters and formats
    {groupNumber(DIRTY_VIEWPORT), __TavikUpdateViewportState},         // viewport and scissor
    {groupNumber(DIRTY_CLIP_PLANES), __TavikTCLUpdateUserClipPlanes},  // the planes in the vertex engine's memory
    {groupNumber(DIRTY_DEPTH), __TavikUpdateDepthTestState},
    {groupNumber(DIRTY_SCISSOR), __TavikUpdateScissorState},
    {groupNumber(DIRTY_FRAGMENT_OPS), __TavikUpdateFragmentOpState},  // blending, dithering, logic operation
    {groupNumber(DIRTY_ALPHA_TEST), __TavikUpdateAlphaTestState},
    {groupNumber(DIRTY_STENCIL), __TavikUpdateStencilTestState},
    {groupNumber(DIRTY_COLOR), __TavikUpdateColorState},           // colour mask, flat or smooth shading
    {groupNumber(DIRTY_BUFFERS), __TavikUpdateBufferState},        // render targets and their formats
    {groupNumber(DIRTY_TEXTURE_ENV), __TavikUpdateEnvColorState},  // the environments' constant colours
    {groupNumber(DIRTY_MULTISAMPLE), __TavikUpdateMultisampleState},
    {groupNumber(DIRTY_PIXEL_MAP), __TavikUpdatePixelMap},      // copies of glPixelMap's tables in chip memory
    {groupNumber(DIRTY_REVERSE_HIZ), __TavikUpdateReverseHiZ},  // the direction of hierarchical Z
};

// With hardware transform.
constexpr GroupRoutine engine[] = {
    {groupNumber(DIRTY_LIGHTING), __TavikTCLUpdateLighting},  // which inputs and constants the lights need
    {groupNumber(DIRTY_CULL), __TavikTCLUpdateCullingState},
    {groupNumber(DIRTY_MATERIAL), __TavikTCLWriteMaterialData},
    {groupNumber(DIRTY_PN_TRIANGLES), __TavikTCLUpdatePointNormalTriangleState},  // tessellation level of PN triangles
    {groupNumber(DIRTY_CURRENT), __TavikTCLUpdateCurrentState},                   // the engine's current attributes
};

// With software transform: its vertices carry what the null groups would load.
constexpr GroupRoutine software[] = {
    {groupNumber(DIRTY_LIGHTING), nullptr}, {groupNumber(DIRTY_CULL), __TavikUpdateCullState},
    {groupNumber(DIRTY_MATERIAL), nullptr}, {groupNumber(DIRTY_PN_TRIANGLES), nullptr},
    {groupNumber(DIRTY_CURRENT), nullptr},
};

void install(ContextRecord* ctx, std::span<const GroupRoutine> routines) {
  for (const auto& [group, update] : routines) ctx->groups.groupUpdate[group] = update;
}

void installVertexProgram(ContextRecord* ctx, void (*update)(ContextRecord* ctx)) {
  ctx->groups.groupUpdate[groupNumber(DIRTY_VERTEX_PROGRAM)] = update;
}

}  // namespace

extern "C" {

// Vertex programs are GLSL shaders, or else ARB programs and shaders of GL_EXT_vertex_shader. The latter are compiled
// through the IL with the option ILVertexShader, else translated directly into the engine's instructions.
void __TavikInitHardwareStateMachineTCL(ContextRecord* ctx) {
  install(ctx, engine);
  installVertexProgram(ctx, vertexStage(ctx) == VertexStage::glsl ? __TavikGLSLVertexShaderUpdateState
                            : ctx->options.ilVertexShader         ? __glZOXTCLVSUpdateShaderState
                                                                  : __TavikTCLVSUpdateShaderState);
}

void __TavikInitHardwareStateMachineNonTCL(ContextRecord* ctx) {
  install(ctx, software);
  installVertexProgram(ctx, ctx->options.hardwareTransform ? __TavikTCLILVSUpdateShaderStatePunt : nullptr);
}

void __TavikInitHardwareStateMachine(ContextRecord* ctx) {
  install(ctx, common);
  if (ctx->options.hardwareTransform)
    __TavikInitHardwareStateMachineTCL(ctx);
  else
    __TavikInitHardwareStateMachineNonTCL(ctx);
}
}
