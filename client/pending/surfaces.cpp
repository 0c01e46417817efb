// Stand in for the memory of drawables and screens: there is none to be had.
#include "client/entry/cmm_surface.h"
#include "client/entry/drawable.h"
#include "client/entry/framebuffer_objects.h"
#include "client/pending/pending.h"

extern "C" {
PENDING Word tnxX11AllocMappedBuffer(DRMConnection*, std::uint32_t, std::uint32_t, BufferAddress*) { return 0; }
PENDING void tnxX11FreeBuffer(DRMConnection*, Word*, std::uint32_t, BufferAddress*) {}
PENDING void tnxX11UpdateDrawable(DrawablePrivate*) {}
PENDING int tnxX11AllocateAccumBuffer(GLDrawable*, ContextRecord*) { return 0; }
PENDING int __glBuffersHWRenderable(ContextRecord*) { return 0; }
PENDING void __glZOXFillColorBuffer(ContextRecord*, GLDrawable*, DrawBuf*, std::uint32_t, int, int, int, int) {}
PENDING std::uint32_t __glZOXVirtSurfGetHWAddr(VirtSurf*) { return 0; }
}
