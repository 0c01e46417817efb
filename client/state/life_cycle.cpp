#include "client/context/state/life_cycle.h"

#include "client/context/context.h"
#include "client/context/entry/locks.h"
#include "client/context/entry/pbuffer.h"
#include "client/entry/memory/managed_surface.h"

int earlyInitAreas(ContextRecord* ctx) {
  return __glEarlyInitTextureState(ctx) && __glInitDlistState(ctx) && __glObjectBufferInit(ctx) &&
         __glFramebufferObjectInit(ctx) && __glEarlyInitFragmentShaders(ctx) && __glEarlyInitVertexShaderState(ctx) &&
         __glEarlyInitProgramObjects(ctx) && __glslInitObjectManager(ctx);
}

void resetAreas(ContextRecord* ctx) {
  __glInitEvaluatorState(ctx);
  __glInitTextureState(ctx);
  __glInitTransformState(ctx);
  __glInitPixelState(ctx);
  __glInitLUTCache(ctx);
  __glInitVertexArrayState(ctx);
  __glInitVertexCacheState(ctx);
  __glInitFragmentShaders(ctx);
  __glInitVertexProgramObjects(ctx);
  __glInitFragmentProgramObjects(ctx);
  __glInitOcclusionQuery(ctx);
}

// The other context may be in use in another thread: only those of its tables are read that it never replaces. Display
// lists and buffers have locks of their own, which are taken before the hardware lock.
void shareAreas(ContextRecord* ctx, ContextRecord* other) {
  __glShareDlist(ctx, other);
  __glShareObjectBuffer(ctx, other);
  const HardwareLockGuard lock(ctx);
  __glShareFramebufferObject(ctx, other);
  __glShareTextureObjects(ctx, other);
  __glShareTextureManager(ctx, other);
  __glShareFragmentShaders(ctx, other);
  __glShareProgramObjects(ctx, other);
  __glShareVertexShaders(ctx, other);
  __glShareVertexPrograms(ctx, other);
  __glShareGLSLObjects(ctx, other);
}

// Textures are freed after buffers, lists and pbuffers, which may refer to them. After that, nothing needs the surface
// manager.
void freeAreas(ContextRecord* ctx) {
  __glFreeEvaluatorState(ctx);
  __glFreePixelState(ctx);
  __glFreeVertexArrayState(ctx);
  __glFreeProgramObjects(ctx);
  __glFreeVertexShaderState(ctx);
  __glFreeFragmentShaders(ctx);
  __glFreeFramebufferObjectState(ctx);
  __glFreeObjectBufferState(ctx);
  __glFreeOcclusionQuery(ctx);
  __glZOXFreeAllBlitBuffers(ctx);
  __glslFreeObjectManager(ctx);
  __glFreeDlistState(ctx, 1);
  tnxX11RemovePBufferTexReferences(ctx);
  __glFreeTextureState(ctx);
  tnxX11ReleaseSurfaceManager(ctx);
  __glFreeLUTCache(ctx);
  freeTransformState(ctx);
  __glZOXTCLHosControlFree(ctx);
  __glFreeVertexCacheState(ctx);
}
