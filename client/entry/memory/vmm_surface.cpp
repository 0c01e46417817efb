// Allocates memory for the chip by purpose: a kernel buffer, locked pages of this process, or a surface that is managed
// together with those of all processes.
#include "client/context/entry/vmm_surface.h"

#include <xf86drm.h>

#include <array>

#include "client/context/context.h"
#include "client/context/entry/cmm_surface.h"
#include "client/context/entry/drawable.h"
#include "client/entry/memory/managed_surface.h"
#include "client/entry/screens/screen.h"
#include "client/entry/submission/drm_ring.h"
#include "client/entry/submission/kernel_interface.h"

namespace {

constexpr char ours = 0;  // its address is the tag of valid records

constexpr std::uint32_t pageSize = 4096;

enum class Try : std::uint8_t { nothing, pages, video, managed };
using Tries = std::array<Try, 3>;
constexpr Tries pages{Try::pages}, pagesAgain{Try::pages, Try::pages}, video{Try::video}, managed{Try::managed};
constexpr Tries videoOrPages{Try::video, Try::pages};

// What to try, indexed by VmmPurpose. 8 is not supported.
constexpr Tries tries[25] = {pages,        videoOrPages, pages,        {Try::pages, Try::pages, Try::video},
                             videoOrPages, videoOrPages, managed,      managed,
                             {},           videoOrPages, pages,        videoOrPages,
                             pagesAgain,   pagesAgain,   videoOrPages, pagesAgain,
                             videoOrPages, videoOrPages, pages,        pagesAgain,
                             videoOrPages, video,        video,        video,
                             pages};

DRMConnection* connectionOf(ContextRecord* ctx, GLDrawable* drawable) {
  ScreenPrivate* screen = ctx ? ctx->imports.node->util->screen->driverPrivate() : drawable->screen;
  return screen->connection;
}

bool isOurs(const VmmSurface* surface) { return surface && surface->tag == &ours && surface->handle; }

// The kernel may have no room in the chip's page table for a moment; it then answers without a handle.
bool lockPages(int fd, void* address, std::uint32_t size, VmmSurface& surface) {
  for (int attempt = 0; attempt < 16; ++attempt) {
    GartPageLockRecord record{reinterpret_cast<Word>(address), size, pageLock};
    if (tarnex_AgpLockPages(fd, &record)) return false;
    if (!record.handle) continue;
    surface.kind = VmmKind::lockedPages;
    surface.handle = record.handle;
    surface.cpuAddress = address;
    surface.chipAddress = record.chipAddress;
    surface.size = size;
    return true;
  }
  return false;
}

void unlockPages(int fd, const VmmSurface& surface) {
  GartPageLockRecord record{reinterpret_cast<Word>(surface.cpuAddress), surface.size, pageUnlock, surface.handle};
  tarnex_AgpLockPages(fd, &record);
}

bool placeInPages(DRMConnection* connection, std::uint32_t size, VmmSurface& surface) {
  if (size > ~0u - pageSize) return false;
  void* memory = tnxx11Malloc(size + pageSize);
  if (!memory) return false;
  const Word start = (reinterpret_cast<Word>(memory) + pageSize - 1) & ~Word{pageSize - 1};
  if (lockPages(connection->fd, reinterpret_cast<void*>(start), size, surface)) {
    surface.systemMemory = memory;
    return true;
  }
  tnxx11Free(memory);
  return false;
}

bool placeInVideo(DRMConnection* connection, std::uint32_t size, VmmSurface& surface) {
  BufferAddress address;
  surface.handle = tnxX11AllocMappedBuffer(connection, size, kernelVisibleVideo, &address);
  if (!surface.handle) return false;
  surface.kind = VmmKind::kernelBuffer;
  surface.cpuAddress = address.cpu;
  surface.chipAddress = address.chip;
  surface.size = size;
  return true;
}

bool placeManaged(ContextRecord* ctx, const VmmSurfaceRequest& request, VmmSurface& surface) {
  if (!ctx || !tnxX11AllocateManagedSurface(ctx, request.ops, request.size, request.allowVisible, request.allowHidden,
                                            request.allowAgp, request.owner))
    return false;
  surface.kind = VmmKind::managedSurface;
  surface.managed = request.ops->surface(request.owner);
  const SurfaceAddresses address = tnxX11SurfaceAddresses(surface.managed);
  surface.handle = surface.managed->handle;
  surface.cpuAddress = address.cpu;
  surface.chipAddress = address.gpu;
  surface.size = surface.managed->size;
  return true;
}

bool place(Try where, ContextRecord* ctx, DRMConnection* connection, const VmmSurfaceRequest& request,
           VmmSurface& surface) {
  switch (where) {
    case Try::pages:
      return placeInPages(connection, request.size, surface);
    case Try::video:
      return placeInVideo(connection, request.size, surface);
    case Try::managed:
      return placeManaged(ctx, request, surface);
    default:
      return false;
  }
}

VmmSurface* newSurface() {
  auto* surface = static_cast<VmmSurface*>(tnxx11Calloc(1, sizeof(VmmSurface)));
  if (surface) surface->tag = &ours;
  return surface;
}

VmmSurfaceRecord describe(VmmSurface* surface) {
  return {surface->cpuAddress, surface->chipAddress, static_cast<std::uint32_t>(surface->handle), surface->size,
          surface};
}

void freeRecord(VmmSurface* surface) {
  surface->tag = nullptr;
  tnxx11Free(surface);
}

}  // namespace

extern "C" {

int tnx_x11_VmmAllocSurface(ContextRecord* ctx, GLDrawable* drawable, int purpose, const VmmSurfaceRequest* request,
                            VmmSurfaceRecord* record) {
  *record = {};
  if (purpose < 0 || purpose >= static_cast<int>(std::size(tries))) return 1;
  VmmSurface* surface = newSurface();
  if (!surface) return 1;
  DRMConnection* connection = connectionOf(ctx, drawable);
  for (const Try where : tries[purpose]) {
    if (!place(where, ctx, connection, *request, *surface)) continue;
    *record = describe(surface);
    return 0;
  }
  freeRecord(surface);
  return 1;
}

int tnx_x11_VmmFreeSurface(ContextRecord* ctx, GLDrawable* drawable, VmmSurface* surface,
                           const VmmFreeOptions* options) {
  if (!isOurs(surface)) return 1;
  DRMConnection* connection = connectionOf(ctx, drawable);
  if (options && options->stamp) waitInsideCall(connection, *options->stamp);
  switch (surface->kind) {
    case VmmKind::kernelBuffer: {
      BufferAddress address{surface->cpuAddress, surface->chipAddress};
      tnxX11FreeBuffer(connection, &surface->handle, surface->size, &address);
      break;
    }
    case VmmKind::lockedPages:
      unlockPages(connection->fd, *surface);
      break;
    case VmmKind::managedSurface:
      if (options && options->waitForManaged) tnxX11WaitForSurface(ctx, surface->managed);
      tnxX11FreeManagedSurface(ctx, surface->managed);
      break;
  }
  tnxx11Free(surface->systemMemory);
  freeRecord(surface);
  return 0;
}

int tnx_x11_VmmMapSurface(ContextRecord* ctx, GLDrawable* drawable, VmmSurface* surface, void** address) {
  if (!isOurs(surface)) return 1;
  if (!surface->cpuAddress) {
    if (surface->kind == VmmKind::kernelBuffer) {
      if (drmMap(connectionOf(ctx, drawable)->fd, static_cast<drm_handle_t>(surface->handle), surface->size,
                 &surface->cpuAddress)) {
        surface->cpuAddress = nullptr;
        return 1;
      }
    } else if (surface->kind == VmmKind::managedSurface) {
      if (!tnxX11MapSurface(ctx, surface->managed)) return 1;
      surface->cpuAddress = tnxX11SurfaceAddresses(surface->managed).cpu;
    }
  }
  *address = surface->cpuAddress;
  return 0;
}

int tnx_x11_VmmUnmapSurface(ContextRecord* ctx, GLDrawable*, VmmSurface* surface) {
  if (!isOurs(surface)) return 1;
  if (surface->kind == VmmKind::lockedPages || !surface->cpuAddress) return 0;
  const bool done = surface->kind == VmmKind::kernelBuffer ? !drmUnmap(surface->cpuAddress, surface->size)
                                                           : tnxX11UnmapSurface(ctx, surface->managed);
  surface->cpuAddress = nullptr;
  return !done;
}

int tnx_x11_VmmLockMemory(GLDrawable* drawable, const VmmMemoryRange* range, VmmSurfaceRecord* record) {
  *record = {};
  VmmSurface* surface = newSurface();
  if (!surface) return 1;
  if (!lockPages(drawable->screen->connection->fd, range->address, range->size, *surface)) {
    freeRecord(surface);
    return 1;
  }
  *record = describe(surface);
  return 0;
}

int tnx_x11_VmmUnlockMemory(GLDrawable* drawable, VmmSurface* surface) {
  if (!isOurs(surface) || surface->kind != VmmKind::lockedPages) return 1;
  unlockPages(drawable->screen->connection->fd, *surface);
  freeRecord(surface);
  return 0;
}

}  // extern "C"
