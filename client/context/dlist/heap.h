// The memory of display lists: large arenas, cut into blocks that can shrink in place when a list is finished. Calls on
// one heap must not overlap; the name space's writers see to that.
#pragma once

#include "client/core/forward.h"

// The header in front of each block, and the unit in which sizes are counted.
struct alignas(2 * sizeof(void*)) HeapUnit {
  union {
    HeapUnit* next;           // of a free block: the next one by address, in a circle
    struct HeapArena* arena;  // of one in use
  };
  std::uint32_t size;  // in units, this one included
};

struct HeapArena {
  HeapArena *next, *previous;
  HeapUnit* rover;    // where the last search ended and the next begins
  HeapUnit* largest;  // a free block that no other exceeds, or null: not known
  HeapUnit base;      // member of the circle that fits no request
  std::uint32_t capacity, count;
};

struct DlHeap : HeapArena {
  HeapArena* current;
  std::size_t total;  // bytes of all arenas
};

extern "C" {
DlHeap* DlHeapCreate();
// Null for 0 bytes, and after GL_OUT_OF_MEMORY.
void* DlHeapAlloc(DlHeap* heap, std::uint32_t bytes);
void DlHeapFree(DlHeap* heap, void* payload);
// A block that shrinks stays where it is. When it cannot grow it stays as it was.
void* DlHeapReAlloc(DlHeap* heap, void* payload, std::uint32_t bytes);
// The arenas have gone with their last blocks.
void DlHeapDestroy(DlHeap* heap);
}
