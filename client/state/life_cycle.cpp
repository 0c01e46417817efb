#include "client/context/state/life_cycle.h"

#include "client/context/context.h"
#include "client/context/entry/pbuffer.h"
#include "client/core/optional.h"
#include "client/entry/managed_surface.h"

#define EARLY_INIT(STEP)               \
  STEP(__glEarlyInitTextureState)      \
  STEP(__glEarlyInitTransformState)    \
  STEP(__glInitDlistState)             \
  STEP(__glObjectBufferInit)           \
  STEP(__glFramebufferObjectInit)      \
  STEP(__glEarlyInitFragmentShaders)   \
  STEP(__glEarlyInitVertexShaderState) \
  STEP(__glEarlyInitProgramObjects)    \
  STEP(__glslInitObjectManager)

#define RESET(STEP)                    \
  STEP(__glInitEvaluatorState)         \
  STEP(__glInitTextureState)           \
  STEP(__glInitTransformState)         \
  STEP(__glInitPixelState)             \
  STEP(__glInitLUTCache)               \
  STEP(__glInitVertexArrayState)       \
  STEP(__glInitVertexCacheState)       \
  STEP(__glInitFragmentShaders)        \
  STEP(__glInitVertexProgramObjects)   \
  STEP(__glInitFragmentProgramObjects) \
  STEP(__glInitOcclusionQuery)

#define SHARE(STEP)                \
  STEP(__glShareDlist)             \
  STEP(__glShareFramebufferObject) \
  STEP(__glShareTextureObjects)    \
  STEP(__glShareTextureManager)    \
  STEP(__glShareFragmentShaders)   \
  STEP(__glShareProgramObjects)    \
  STEP(__glShareVertexShaders)     \
  STEP(__glShareVertexPrograms)    \
  STEP(__glShareObjectBuffer)      \
  STEP(__glShareGLSLObjects)

// Textures go last: buffers, lists and pbuffers may still name them. Then nothing needs the shared surfaces.
#define FREE(STEP, LISTS)                \
  STEP(__glFreeEvaluatorState)           \
  STEP(__glFreePixelState)               \
  STEP(__glFreeVertexArrayState)         \
  STEP(__glFreeProgramObjects)           \
  STEP(__glFreeVertexShaderState)        \
  STEP(__glFreeFragmentShaders)          \
  STEP(__glFreeFramebufferObjectState)   \
  STEP(__glFreeObjectBufferState)        \
  STEP(__glFreeOcclusionQuery)           \
  STEP(__glZOXFreeAllBlitBuffers)        \
  STEP(__glslFreeObjectManager)          \
  LISTS(__glFreeDlistState)              \
  STEP(tnxX11RemovePBufferTexReferences) \
  STEP(__glFreeTextureState)             \
  STEP(tnxX11ReleaseSurfaceManager)      \
  STEP(__glFreeLUTCache)                 \
  STEP(freeTransformState)               \
  STEP(__glZOXTCLHosControlFree)         \
  STEP(__glFreeVertexCacheState)

#define ROUTINE(name) OPTIONAL(name)
EARLY_INIT(ROUTINE)
RESET(ROUTINE)
SHARE(ROUTINE)
FREE(ROUTINE, ROUTINE)
#undef ROUTINE

int earlyInitAreas(ContextRecord* ctx) {
#define STEP(init) \
  if (init && !init(ctx)) return 0;
  EARLY_INIT(STEP)
#undef STEP
  return 1;
}

void resetAreas(ContextRecord* ctx) {
#define STEP(reset) callOptional(reset, ctx);
  RESET(STEP)
#undef STEP
}

void shareAreas(ContextRecord* ctx, ContextRecord* other) {
#define STEP(share) callOptional(share, ctx, other);
  SHARE(STEP)
#undef STEP
}

void freeAreas(ContextRecord* ctx) {
#define STEP(release) callOptional(release, ctx);
#define LISTS(release) callOptional(release, ctx, 1);
  FREE(STEP, LISTS)
#undef STEP
#undef LISTS
}
