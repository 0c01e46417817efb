// Memory for the chip by the purpose that it serves: the surface's type, 0 to 24, decides where it lies.
#pragma once

#include "abi/word.h"
#include "client/core/forward.h"

struct VmmSurfaceRequest {
  std::uint32_t size;
  void* owner;  // of a managed surface, with its ops
  const SurfaceOps* ops;
  bool allowVisible, allowHidden, allowAgp;
};

// What the caller gets.
struct VmmSurfaceRecord {
  void* cpuAddress;
  std::uint32_t chipAddress;
  std::uint32_t handle;
  std::uint32_t size;
  VmmSurface* surface;
};

enum class VmmKind : std::uint32_t { kernelBuffer = 1, lockedPages = 2, managedSurface = 3 };

struct VmmSurface {
  const void* tag;  // tells our records from foreign pointers
  VmmKind kind;
  Word handle;
  ManagedSurface* managed;
  void* systemMemory;  // as allocated
  void* cpuAddress;
  std::uint32_t chipAddress;
  std::uint32_t size;
};

struct VmmFreeOptions {
  const Stamp* stamp;  // wait until the chip has completed it; null: do not wait
  bool waitForManaged;
};

struct VmmMemoryRange {
  std::uint32_t size;
  std::uint32_t kind;
  void* address;
};

// 0 is success. Without a context the screen is found from the drawable.
extern "C" {
int tnx_x11_VmmAllocSurface(ContextRecord* ctx, GLDrawable* drawable, int type, const VmmSurfaceRequest* request,
                            VmmSurfaceRecord* record);
int tnx_x11_VmmFreeSurface(ContextRecord* ctx, GLDrawable* drawable, VmmSurface* surface,
                           const VmmFreeOptions* options);
int tnx_x11_VmmMapSurface(ContextRecord* ctx, GLDrawable* drawable, VmmSurface* surface, void** address);
int tnx_x11_VmmUnmapSurface(ContextRecord* ctx, GLDrawable* drawable, VmmSurface* surface);
int tnx_x11_VmmLockMemory(GLDrawable* drawable, const VmmMemoryRange* range, VmmSurfaceRecord* record);
int tnx_x11_VmmUnlockMemory(GLDrawable* drawable, VmmSurface* surface);
}
