// Stand in for what keeps its contents in shared surfaces: there is no memory to be had.
#include "client/entry/drawable.h"
#include "client/entry/framebuffer_objects.h"
#include "client/entry/managed_surface.h"
#include "client/entry/texture_memory.h"
#include "client/entry/vertex_heap.h"
#include "client/pending/pending.h"

extern "C" {
PENDING int __glZOXMapSurface(ContextRecord*, ManagedSurface*, void**, int) { return 0; }
PENDING int __glZOXUnmapSurface(ContextRecord*, ManagedSurface*) { return 0; }

PENDING ContextRecord* __glZOXInitTextureManager(ContextRecord* ctx) { return ctx; }
PENDING void __glZOXInitObjectBufferManager(ContextRecord*) {}
PENDING void __glZOXInitFramebufferObjectManager(ContextRecord*) {}
PENDING void __glZOXInitDisplayListManager(ContextRecord*) {}
PENDING std::uint32_t __glZOXVirtSurfGetHWAddr(VirtSurf*) { return 0; }
}
