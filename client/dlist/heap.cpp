#include "client/context/dlist/heap.h"

#include <algorithm>
#include <cstring>

#include "client/context/entry/entry_state.h"
#include "client/context/state/errors.h"

namespace {

constexpr std::uint32_t unitBytes = sizeof(HeapUnit);
constexpr std::uint32_t arenaUnits = 32768;

std::uint32_t unitsFor(std::uint32_t bytes) {
  return static_cast<std::uint32_t>((std::uint64_t{bytes} + unitBytes - 1) / unitBytes) + 1;
}

HeapUnit* unitsOf(HeapArena* arena) { return reinterpret_cast<HeapUnit*>(arena + 1); }
std::size_t arenaBytes(std::uint32_t units) { return sizeof(HeapArena) + std::size_t{units} * unitBytes; }

// The free block after which `block` belongs.
HeapUnit* predecessor(const HeapArena* arena, const HeapUnit* block) {
  const HeapUnit* const base = &arena->base;
  HeapUnit* at = arena->rover;
  if (at != base && at > block) at = const_cast<HeapUnit*>(base);
  while (at->next != base && at->next < block) at = at->next;
  return at;
}

void noteLarger(HeapArena* arena, HeapUnit* block) {
  if (arena->largest && block->size > arena->largest->size) arena->largest = block;
}

// Merges `block`, which is already in the free list, with the free block directly after it.
void mergeWithNext(HeapArena* arena, HeapUnit* block) {
  HeapUnit* const next = block->next;
  if (next == &arena->base || block == &arena->base || block + block->size != next) return;
  if (arena->largest == next) arena->largest = block;
  if (arena->rover == next) arena->rover = block;
  block->size += next->size;
  block->next = next->next;
}

void* DlHeapArenaAlloc(DlHeap* heap, std::uint32_t units, HeapArena* arena) {
  if (arena->capacity < units || (arena->largest && arena->largest->size < units)) return nullptr;
  HeapUnit* const start = arena->rover;
  HeapUnit* largest = nullptr;
  for (HeapUnit* before = start;; before = before->next) {
    HeapUnit* const block = before->next;
    if (block->size >= units) {
      if (block == arena->largest) arena->largest = nullptr;
      if (block->size == units) {
        before->next = block->next;
      } else {
        HeapUnit* const rest = block + units;
        rest->size = block->size - units;
        rest->next = block->next;
        before->next = rest;
        block->size = units;
      }
      arena->rover = before;
      block->arena = arena;
      arena->count++;
      heap->current = arena;
      return block + 1;
    }
    if (!largest || block->size > largest->size) largest = block;
    if (block == start) break;
  }
  arena->largest = largest == &arena->base ? nullptr : largest;
  return nullptr;
}

HeapArena* DlHeapAddArena(DlHeap* heap, std::uint32_t units) {
  units = std::max(units, arenaUnits);
  auto* const arena = static_cast<HeapArena*>(tnxx11Malloc(arenaBytes(units)));
  if (!arena) return nullptr;
  HeapUnit* const all = unitsOf(arena);
  all->size = units;
  all->next = &arena->base;
  arena->base.next = all;
  arena->rover = &arena->base;
  arena->capacity = units;
  arena->next = heap->current->next;
  arena->previous = heap->current;
  arena->next->previous = arena->previous->next = arena;
  heap->total += arenaBytes(units);
  return arena;
}

void release(DlHeap* heap, HeapArena* arena) {
  if (heap->current == arena) heap->current = arena->previous;
  arena->previous->next = arena->next;
  arena->next->previous = arena->previous;
  heap->total -= arenaBytes(arena->capacity);
  tnxx11Free(arena);
}

}  // namespace

extern "C" {

DlHeap* DlHeapCreate() {
  auto* const heap = static_cast<DlHeap*>(tnxx11Malloc(sizeof(DlHeap)));
  if (!heap) return nullptr;
  heap->next = heap->previous = heap->current = heap;
  heap->rover = heap->base.next = &heap->base;
  return heap;
}

void* DlHeapAlloc(DlHeap* heap, std::uint32_t bytes) {
  if (!bytes) return nullptr;
  const std::uint32_t units = unitsFor(bytes);
  HeapArena* const first = heap->current;
  HeapArena* arena = first;
  do {
    if (void* const payload = DlHeapArenaAlloc(heap, units, arena)) return payload;
    arena = arena->next;
  } while (arena != first);
  arena = DlHeapAddArena(heap, units);
  if (arena) return DlHeapArenaAlloc(heap, units, arena);
  __glSetError(GL_OUT_OF_MEMORY);
  return nullptr;
}

void DlHeapFree(DlHeap* heap, void* payload) {
  if (!payload) return;
  HeapUnit* block = static_cast<HeapUnit*>(payload) - 1;
  HeapArena* const arena = block->arena;
  if (--arena->count == 0) return release(heap, arena);

  HeapUnit* const before = predecessor(arena, block);
  block->next = before->next;
  before->next = block;
  mergeWithNext(arena, block);
  if (before != &arena->base && before + before->size == block) {
    mergeWithNext(arena, before);
    block = before;
  }
  noteLarger(arena, block);
  arena->rover = before;
  heap->current = arena;
}

void* DlHeapReAlloc(DlHeap* heap, void* payload, std::uint32_t bytes) {
  if (!payload) return nullptr;
  if (!bytes) {
    DlHeapFree(heap, payload);
    return nullptr;
  }
  HeapUnit* const block = static_cast<HeapUnit*>(payload) - 1;
  HeapArena* const arena = block->arena;
  const std::uint32_t units = unitsFor(bytes), old = block->size;
  if (units == old) return payload;

  HeapUnit* const before = predecessor(arena, block);
  HeapUnit* const next = before->next;
  const bool nextTouches = next != &arena->base && block + old == next;
  if (units < old || (nextTouches && old + next->size >= units)) {
    if (nextTouches) {
      if (arena->largest == next) arena->largest = nullptr;
      if (arena->rover == next) arena->rover = before;
      before->next = next->next;
    }
    const std::uint32_t room = old + (nextTouches ? next->size : 0);
    block->size = units;
    if (room > units) {
      HeapUnit* const rest = block + units;
      rest->size = room - units;
      rest->next = before->next;
      before->next = rest;
      noteLarger(arena, rest);
    }
    return payload;
  }

  void* const moved = DlHeapAlloc(heap, bytes);
  if (!moved) return nullptr;
  std::memcpy(moved, payload, std::size_t{old - 1} * unitBytes);
  DlHeapFree(heap, payload);
  return moved;
}

void DlHeapDestroy(DlHeap* heap) { tnxx11Free(heap); }

}  // extern "C"
