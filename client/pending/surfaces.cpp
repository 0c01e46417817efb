// Stand in for the memory of drawables and screens: there is none to be had.
#include "client/entry/cmm_surface.h"
#include "client/entry/drawable.h"
#include "client/entry/framebuffer_objects.h"
#include "client/entry/managed_surface.h"
#include "client/entry/texture_memory.h"
#include "client/entry/vertex_heap.h"
#include "client/pending/pending.h"

extern "C" {
PENDING Word tnxX11AllocMappedBuffer(DRMConnection*, std::uint32_t, std::uint32_t, BufferAddress*) { return 0; }
PENDING void tnxX11FreeBuffer(DRMConnection*, Word*, std::uint32_t, BufferAddress*) {}

PENDING int tnx_x11_VmmAllocSurface(ContextRecord*, GLDrawable*, int, const VmmSurfaceRequest*, VmmSurfaceRecord*) {
  return 1;
}
PENDING int tnx_x11_VmmFreeSurface(ContextRecord*, GLDrawable*, VmmSurface*, const VmmFreeOptions*) { return 1; }
PENDING int tnx_x11_VmmMapSurface(ContextRecord*, GLDrawable*, VmmSurface*, void**) { return 1; }
PENDING int tnx_x11_VmmUnmapSurface(ContextRecord*, GLDrawable*, VmmSurface*) { return 1; }
PENDING int tnx_x11_VmmLockMemory(GLDrawable*, const VmmMemoryRange*, VmmSurfaceRecord*) { return 1; }
PENDING int tnx_x11_VmmUnlockMemory(GLDrawable*, VmmSurface*) { return 1; }

PENDING LocalSurface* __TNXTexMgrLocalSurface(const ManagedSurface*) { return nullptr; }
PENDING void tnxX11SurfaceTimeStampUpdate(ContextRecord*, ManagedSurface*, TimeStampTracker*) {}
PENDING void tnxX11LockSurface(ContextRecord*, ManagedSurface*) {}
PENDING void tnxX11UnlockSurface(ContextRecord*, ManagedSurface*, TimeStampTracker*) {}
PENDING void tnxX11SwitchSurfaceLocks(ContextRecord*, ManagedSurface*, TimeStampTracker*, ManagedSurface*) {}
PENDING void tnxX11WaitSurface(ContextRecord*, ManagedSurface*) {}
PENDING int tnxX11SurfaceQueuedForOwner(ManagedSurface*, ContextRecord*) { return 0; }
PENDING int tnxX11SurfaceIsASICWritable(ContextRecord*, ManagedSurface*) { return 0; }
PENDING int tnxX11LoadDataToSurface(ContextRecord*, SurfaceAddresses, std::size_t, int, const void*, std::size_t,
                                    std::size_t) {
  return 0;
}
PENDING int __glZOXMapSurface(ContextRecord*, ManagedSurface*, void**, int) { return 0; }
PENDING int __glZOXUnmapSurface(ContextRecord*, ManagedSurface*) { return 0; }

PENDING ContextRecord* __glZOXInitTextureManager(ContextRecord* ctx) { return ctx; }
PENDING void __glZOXInitObjectBufferManager(ContextRecord*) {}
PENDING void __glZOXInitFramebufferObjectManager(ContextRecord*) {}
PENDING void __glZOXInitDisplayListManager(ContextRecord*) {}
PENDING int tnxX11AllocateAccumBuffer(GLDrawable*, ContextRecord*) { return 0; }
PENDING int __glBuffersHWRenderable(ContextRecord*) { return 0; }
PENDING void __glZOXFillColorBuffer(ContextRecord*, GLDrawable*, DrawBuf*, std::uint32_t, int, int, int, int) {}
PENDING std::uint32_t __glZOXVirtSurfGetHWAddr(VirtSurf*) { return 0; }
}
