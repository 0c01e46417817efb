// Where the chip leaves its counts of samples that passed: memory in chunks, of which each query has a slot.
#pragma once

#include "client/context/entry/vmm_surface.h"

struct OcclusionChunk {
  std::uint32_t slotCount;
  std::uint32_t* used;  // one bit for each slot
  VmmSurfaceRecord surface;
  OcclusionChunk* next;
};

// A query's counts. Every submission, every end and every pause leaves a record in the slot.
struct OcclusionRecord {
  OcclusionChunk* chunk;  // null: it has no slot
  std::uint32_t slot;
  std::uint32_t records;  // that the chip writes, or has written
  std::uint32_t carried;  // samples of records that were given up, and those that the processor has drawn
};

// Words that the packets in the command buffer will write once they are submitted.
struct OcclusionWriteBackArray {
  struct Word {
    std::uint32_t* place;
    std::uint32_t sum;  // while the buffer runs for one part of the window after the other
  };
  std::uint32_t capacity, count;
  Word* words;
};

struct OcclusionQueryStore {
  std::uint32_t chunkSize, slotSize;  // bytes
  OcclusionChunk *first, *last;
  OcclusionWriteBackArray writeBack;
  OcclusionRecord* running[2];  // there is one counter: an occlusion test may run beside a query
};

extern "C" {
// -1: there is no memory.
int __ZOXAllocateOcclusionQueryStore(ContextRecord* ctx, OcclusionQueryStore* store, OcclusionRecord* query);
int __ZOXFreeOcclusionQueryStore(ContextRecord* ctx, OcclusionQueryStore* store, OcclusionChunk* chunk, int slot);
int __ZOXFreeOcclusionQueryStoreList(ContextRecord* ctx, OcclusionQueryStore* store);
// 1: mapped for this once, the caller unmaps. Null: it cannot be mapped.
int __ZOXOcclusionQueryStoreGetVirt(ContextRecord* ctx, const OcclusionQueryStore* store, const OcclusionChunk* chunk,
                                    std::uint32_t slot, std::uint8_t** address);
int __ZOXOcclusionQueryStoreUnmap(ContextRecord* ctx, const OcclusionChunk* chunk);
int __ZOXAddToOcclusionWriteBackArray(ContextRecord* ctx, OcclusionWriteBackArray* array, std::uint32_t* word);
int __ZOXFreeOcclusionWriteBackArray(ContextRecord* ctx, OcclusionWriteBackArray* array);
}

// While the driver draws what no query counts.
void pauseQueries(ContextRecord* ctx);
void resumeQueries(ContextRecord* ctx);
bool countsSamples(const OcclusionQueryStore& store);
