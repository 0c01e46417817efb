// Stand in for the memory of drawables and screens: there is none to be had.
#include "client/entry/cmm_surface.h"
#include "client/entry/drawable.h"
#include "client/pending/pending.h"

extern "C" {
PENDING Word tnxX11AllocMappedBuffer(DRMConnection*, std::uint32_t, std::uint32_t, BufferAddress*) { return 0; }
PENDING void tnxX11FreeBuffer(DRMConnection*, Word*, std::uint32_t, BufferAddress*) {}
PENDING void tnxX11UpdateDrawable(DrawablePrivate*) {}
}
