// The routine of each state group, for the chip's vertex engine and for the software transform. The chip's path changes
// between the two whenever the engine cannot take the state.
#include "client/context/chip/transform_path.h"
#include "client/context/context.h"
#include "client/state/stages.h"

// Group number, routine. A routine that is not linked leaves its group without one.
#define COMMON_GROUPS(GROUP)               \
  GROUP(0, __TavikUpdateLineState)         \
  GROUP(1, __TavikUpdatePolygonState)      \
  GROUP(2, __TavikUpdatePointState)        \
  GROUP(3, __TavikUpdatePixelState)        \
  GROUP(9, __TavikUpdateTextureState)      \
  GROUP(10, __TavikUpdateViewportState)    \
  GROUP(19, __TavikUpdateDepthTestState)   \
  GROUP(20, __TavikUpdateScissorState)     \
  GROUP(22, __TavikUpdateFragmentOpState)  \
  GROUP(23, __TavikUpdateAlphaTestState)   \
  GROUP(24, __TavikUpdateStencilTestState) \
  GROUP(25, __TavikUpdateColorState)       \
  GROUP(28, __TavikUpdateBufferState)      \
  GROUP(29, __TavikUpdateEnvColorState)    \
  GROUP(31, __TavikUpdateMultisampleState) \
  GROUP(32, __TavikUpdatePixelMap)         \
  GROUP(33, __TavikUpdateReverseHiZ)

#define TRANSFORM_GROUPS(GROUP)                       \
  GROUP(4, __TavikTCLUpdateLighting)                  \
  GROUP(8, __TavikUpdateFogState)                     \
  GROUP(11, __TavikTCLUpdateCullingState)             \
  GROUP(16, __TavikTCLWriteMaterialData)              \
  GROUP(17, __TavikTCLUpdateUserClipPlanes)           \
  GROUP(18, __TavikTCLUpdatePointNormalTriangleState) \
  GROUP(26, __TavikTCLUpdateCurrentState)

#define SOFTWARE_GROUPS(GROUP)         \
  GROUP(4, __TavikUpdateLightingState) \
  GROUP(8, __TavikUpdateFogState)      \
  GROUP(11, __TavikUpdateCullState)    \
  GROUP(17, __TavikTCLUpdateUserClipPlanes)

#define PROGRAM_ROUTINES(GROUP)                 \
  GROUP(13, __glZOXTCLVSUpdateShaderState)      \
  GROUP(13, __TavikTCLVSUpdateShaderState)      \
  GROUP(13, __TavikGLSLVertexShaderUpdateState) \
  GROUP(13, __TavikTCLILVSUpdateShaderStatePunt)

extern "C" {
#define GROUP(number, routine) [[gnu::weak]] void routine(ContextRecord* ctx);
COMMON_GROUPS(GROUP)
TRANSFORM_GROUPS(GROUP)
SOFTWARE_GROUPS(GROUP)
PROGRAM_ROUTINES(GROUP)
#undef GROUP

#define GROUP(number, routine) ctx->groups.groupUpdate[number] = routine;

void __TavikInitHardwareStateMachineTCL(ContextRecord* ctx) {
  TRANSFORM_GROUPS(GROUP)
  ctx->groups.groupUpdate[12] = nullptr;
  ctx->groups.groupUpdate[13] = vertexStage(ctx) == VertexStage::glsl ? __TavikGLSLVertexShaderUpdateState
                                : ctx->options.ilVertexShader         ? __glZOXTCLVSUpdateShaderState
                                                                      : __TavikTCLVSUpdateShaderState;
}

void __TavikInitHardwareStateMachineNonTCL(ContextRecord* ctx) {
  SOFTWARE_GROUPS(GROUP)
  for (int unused : {12, 16, 18, 26}) ctx->groups.groupUpdate[unused] = nullptr;
  ctx->groups.groupUpdate[13] = ctx->options.hardwareTransform ? __TavikTCLILVSUpdateShaderStatePunt : nullptr;
}

void __TavikInitHardwareStateMachine(ContextRecord* ctx) {
  COMMON_GROUPS(GROUP)
  if (ctx->options.hardwareTransform)
    __TavikInitHardwareStateMachineTCL(ctx);
  else
    __TavikInitHardwareStateMachineNonTCL(ctx);
}
#undef GROUP
}
