// Stand in for what keeps its contents in shared surfaces: there is no memory to be had.
#include "client/entry/drawable.h"
#include "client/entry/framebuffer_objects.h"
#include "client/entry/managed_surface.h"
#include "client/entry/texture_memory.h"
#include "client/entry/vertex_heap.h"
#include "client/pending/pending.h"

extern "C" {
PENDING ContextRecord* __glZOXInitTextureManager(ContextRecord* ctx) { return ctx; }
}
