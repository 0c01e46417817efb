// Where the chip leaves its counts of samples that passed.
#pragma once

#include "client/entry/vmm_surface.h"

struct OcclusionChunk {
  std::uint32_t slotCount;
  std::uint32_t* used;  // one bit for each slot
  VmmSurfaceRecord surface;
  void* systemMemory;
  OcclusionChunk* next;
};

struct OcclusionQueryStore {
  std::uint32_t chunkSize, slotSize;  // bytes
  OcclusionChunk *first, *last;
  struct {
    std::uint32_t capacity, count;
    std::uint32_t** words;
  } writeBack;
};
