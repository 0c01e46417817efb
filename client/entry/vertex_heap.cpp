#include "client/entry/vertex_heap.h"

#include <algorithm>
#include <utility>

#include "client/core/context.h"
#include "client/entry/device.h"
#include "client/entry/locks.h"
#include "client/entry/managed_surface.h"
#include "client/entry/screen.h"

namespace {

constexpr std::uint32_t smallestHeap = 128 * 1024;
enum HeapKind : std::uint32_t { visible = 1, agp = 2, hidden = 4 };

constexpr SurfaceOps heapOps = {
    .lost = [](ContextRecord*, void* heap) { static_cast<VertexHeap*>(heap)->surface = nullptr; },
    .surface = [](void* heap) { return static_cast<VertexHeap*>(heap)->surface; },
    .attach = [](void* heap, ManagedSurface* surface) { static_cast<VertexHeap*>(heap)->surface = surface; },
};

SurfaceManager* managerOf(const ContextRecord* ctx) {
  return &ctx->imports.node->util->screen->driverPrivate()->surfaces;
}

std::uint32_t allowedKinds(const ContextRecord* ctx, std::uint32_t wanted) {
  const std::uint32_t mask = __glDevice->options & DEVICE_HEAPS_IN_AGP ? std::uint32_t{agp} : wanted ? wanted : 7u;
  const Options& options = ctx->options;
  const std::uint32_t there = (options.heapsInVisibleVideo ? visible : 0u) | (options.heapsInAgp ? agp : 0u) |
                              (options.heapsInHiddenVideo && __glDevice->asic.workstation ? hidden : 0u);
  return mask & there;
}

VertexRange** findRange(VertexHeap* heap, std::uint32_t size) {
  if (heap->freeBytes < size) return nullptr;
  for (VertexRange** range = &heap->freeRanges; *range; range = &(*range)->next)
    if ((*range)->size >= size) return range;
  return nullptr;
}

void setAddresses(VertexHeap* heap, VertexRange* range) {
  const SurfaceAddresses start = tnxX11SurfaceAddresses(heap->surface);
  range->chipAddress = start.gpu + range->offset;
  range->cpuAddress = start.cpu ? static_cast<std::uint8_t*>(start.cpu) + range->offset : nullptr;
}

bool allocateMemory(ContextRecord* ctx, VertexHeap* heap, std::uint32_t kinds) {
  SurfaceManager* manager = managerOf(ctx);
  do {
    for (const HeapKind kind : {hidden, visible, agp}) {
      if (!(kinds & kind) ||
          !__TNXTexMgrAllocMem(manager, ctx, heap->surface, heap->totalBytes, static_cast<int>(kind)))
        continue;
      heap->kind = kind;
      return true;
    }
  } while (__TNXTexMgrFreeSurface(ctx, manager, heap->totalBytes));
  return false;
}

void freeHeap(ContextRecord* ctx, VertexHeap* heap) {
  if (heap->surface) __TNXTexMgrDeleteObject(ctx, managerOf(ctx), heap->surface);
  while (VertexRange* range = heap->freeRanges) {
    heap->freeRanges = range->next;
    ctx->imports.free(range);
  }
  ctx->imports.free(heap);
}

// It holds nothing yet, and its memory stays where it is as long as it lives.
VertexHeap* createHeap(ContextRecord* ctx, std::uint32_t size, std::uint32_t kinds) {
  auto* heap = static_cast<VertexHeap*>(ctx->imports.malloc(sizeof(VertexHeap)));
  if (!heap) return nullptr;
  heap->freeBytes = heap->totalBytes = std::max(size, smallestHeap);
  heap->freeRanges = static_cast<VertexRange*>(ctx->imports.malloc(sizeof(VertexRange)));
  if (!heap->freeRanges || !__TNXTexMgrCreateObject(managerOf(ctx), ctx, &heapOps, heap, &heap->surface) ||
      !allocateMemory(ctx, heap, kinds)) {
    freeHeap(ctx, heap);
    return nullptr;
  }
  heap->surface->residency = 1;
  heap->surface->state += surfaceLock;
  heap->freeRanges->size = heap->totalBytes;
  setAddresses(heap, heap->freeRanges);
  return heap;
}

CachedVertexBuffer takeFrom(ContextRecord* ctx, VertexHeap* heap, VertexRange** place, std::uint32_t size) {
  VertexRange* range = *place;
  CachedVertexBuffer buffer{};
  buffer.heap = heap;
  buffer.offset = range->offset;
  buffer.kind = heap->kind;
  buffer.cpuAddress = range->cpuAddress;
  buffer.chipAddress = range->chipAddress;
  buffer.size = size;
  buffer.valid = 1;
  heap->freeBytes -= size;
  range->size -= size;
  range->offset += size;
  range->chipAddress += size;
  if (range->cpuAddress) range->cpuAddress += size;
  if (!range->size) {
    *place = range->next;
    ctx->imports.free(range);
  }
  return buffer;
}

bool touches(const VertexRange* range, const VertexRange* next) {
  return range && next && range->offset + range->size == next->offset;
}

// Without memory for a range the space is lost until the heap is empty.
void giveBack(ContextRecord* ctx, VertexHeap* heap, const CachedVertexBuffer& buffer) {
  auto* range = static_cast<VertexRange*>(ctx->imports.malloc(sizeof(VertexRange)));
  if (!range) return;
  VertexRange *before = nullptr, *after = heap->freeRanges;
  while (after && after->offset < buffer.offset) before = std::exchange(after, after->next);
  *range = {after, buffer.cpuAddress, buffer.chipAddress, buffer.size, buffer.offset};
  (before ? before->next : heap->freeRanges) = range;
  for (VertexRange* first : {range, before}) {
    if (!first || !touches(first, first->next)) continue;
    VertexRange* second = first->next;
    first->size += second->size;
    first->next = second->next;
    ctx->imports.free(second);
  }
}

VertexHeap** defaultHeaps(ContextRecord* ctx) {
  return ctx->entry.vertexHeaps ? ctx->entry.vertexHeaps : &ctx->entry.ownVertexHeaps;
}

}  // namespace

extern "C" {

void __glZOXInitDisplayListManager(ContextRecord*) {}  // lists take what they need when they need it

void __glZOXInitVertexBufferHeap(VertexHeap** list) { *list = nullptr; }

// Contexts that share objects share the list, so all of it happens under the hardware lock.
int __glZOXTCLCreateCachedVertexBufferFromHeap(ContextRecord* ctx, CachedVertexBuffer* buffer, std::uint32_t size,
                                               std::uint32_t kindMask, VertexHeap** list) {
  const std::uint32_t kinds = allowedKinds(ctx, kindMask);
  if (!kinds || size > ~3u) return 0;
  size = (size + 3) & ~3u;
  const HardwareLockGuard lock(ctx);
  VertexHeap* heap = *list;
  VertexRange** range = nullptr;
  while (heap && !(heap->kind & kinds && (range = findRange(heap, size)))) heap = heap->next;
  if (!heap) {
    heap = createHeap(ctx, size, kinds);
    if (!heap) return 0;
    heap->next = std::exchange(*list, heap);
    range = &heap->freeRanges;
  }
  *buffer = takeFrom(ctx, heap, range, size);
  return 1;
}

void __glZOXTCLFreeCachedVertexBufferFromHeap(ContextRecord* ctx, CachedVertexBuffer* buffer, VertexHeap** list) {
  const HardwareLockGuard lock(ctx);
  VertexHeap* heap = std::exchange(buffer->heap, nullptr);
  if (!heap) return;
  __glZOXWaitChipIdle(ctx);
  heap->freeBytes += buffer->size;
  if (heap->freeBytes < heap->totalBytes) return giveBack(ctx, heap, *buffer);
  while (*list && *list != heap) list = &(*list)->next;
  if (*list) *list = heap->next;
  freeHeap(ctx, heap);
}

int __glZOXTCLCreateCachedVertexBuffer(ContextRecord* ctx, CachedVertexBuffer* buffer, std::uint32_t size,
                                       std::uint32_t kindMask) {
  return __glZOXTCLCreateCachedVertexBufferFromHeap(ctx, buffer, size, kindMask, defaultHeaps(ctx));
}

void __glZOXTCLFreeCachedVertexBuffer(ContextRecord* ctx, CachedVertexBuffer* buffer) {
  __glZOXTCLFreeCachedVertexBufferFromHeap(ctx, buffer, defaultHeaps(ctx));
}

void __glZOXDestroyVertexBufferHeap(ContextRecord* ctx, VertexHeap** list) {
  if (!*list) return;
  const HardwareLockGuard lock(ctx);
  __glZOXWaitChipIdle(ctx);
  while (VertexHeap* heap = *list) {
    *list = heap->next;
    freeHeap(ctx, heap);
  }
}

void __glZOXRecoverVertexBufferHeap(VertexHeap** list) {
  for (VertexHeap* heap = *list; heap; heap = heap->next)
    for (VertexRange* range = heap->freeRanges; range; range = range->next) setAddresses(heap, range);
}

}  // extern "C"
