// Long-lived vertex buffers for display lists, recorded frames and blit staging, cut from large managed surfaces.
#pragma once

#include "abi/word.h"
#include "client/core/forward.h"

struct VertexRange {
  VertexRange* next;         // by address
  std::uint8_t* cpuAddress;  // null: the heap is not mapped
  std::uint32_t chipAddress;
  std::uint32_t size;
  std::uint32_t offset;
};

// Given up while the chip or a command buffer may still read it.
struct RetiredRange;

struct VertexHeap {
  VertexHeap* next;
  VertexRange* freeRanges;
  ManagedSurface* surface;
  std::uint32_t kind;  // a type of the texture manager: 1 visible, 2 AGP, 4 hidden
  std::uint32_t freeBytes, totalBytes;
  RetiredRange* retired;
};

struct CachedVertexBuffer {
  VertexHeap* heap;  // null: freed
  std::uint32_t offset;
  std::uint8_t* cpuAddress;
  std::uint32_t chipAddress;
  std::uint32_t size;
};

// Equal chunks from aligned blocks.
struct ChunkBlock {
  ChunkBlock *previous, *next;
  void* firstFree;
  Word freeCount;
};

struct ChunkPool {
  ChunkBlock* blocks;  // those with free chunks
  std::uint32_t chunkSize, blockSize, blockAlignment, chunksPerBlock;
};

// For buffers whose heap is stamped whenever the chip is told to read one of them. The first gives one up without
// waiting for the chip; the second wants the memory now, and is refused it while another context is about to read.
void retireVertexBuffer(ContextRecord* ctx, CachedVertexBuffer* buffer);
bool freeVertexBufferNow(ContextRecord* ctx, CachedVertexBuffer* buffer);

extern "C" {
void __glZOXInitVertexBufferHeap(VertexHeap** list);
// kindMask: the kinds that will do; 0 all.
int __glZOXTCLCreateCachedVertexBufferFromHeap(ContextRecord* ctx, CachedVertexBuffer* buffer, std::uint32_t size,
                                               std::uint32_t kindMask, VertexHeap** list);
void __glZOXTCLFreeCachedVertexBufferFromHeap(ContextRecord* ctx, CachedVertexBuffer* buffer, VertexHeap** list);
int __glZOXTCLCreateCachedVertexBuffer(ContextRecord* ctx, CachedVertexBuffer* buffer, std::uint32_t size,
                                       std::uint32_t kindMask);
void __glZOXTCLFreeCachedVertexBuffer(ContextRecord* ctx, CachedVertexBuffer* buffer);
void __glZOXDestroyVertexBufferHeap(ContextRecord* ctx, VertexHeap** list);
void __glZOXRecoverVertexBufferHeap(VertexHeap** list);
void __glZOXInitDisplayListManager(ContextRecord* ctx);

void __ZOXChunkInit(ChunkPool* pool, std::uint32_t objectSize, std::uint32_t alignment, std::uint32_t blockBytes);
void* __ZOXChunkAlloc(ChunkPool* pool);
void __ZOXChunkFree(ChunkPool* pool, void* chunk);
void __ZOXChunkCleanup(ChunkPool* pool);

// n indices of source, each less base, two to a dword; the last one keeps the 32 bits.
void* __glTCLCopyIndicesByte(void* destination, const void* source, std::uint32_t base, std::uint32_t n);
void* __glTCLCopyIndicesShort(void* destination, const void* source, std::uint32_t base, std::uint32_t n);
void* __glTCLCopyIndicesInt(void* destination, const void* source, std::uint32_t base, std::uint32_t n);
void* __glTCLCopyIndicesIntToInt(void* destination, const void* source, std::uint32_t base, std::uint32_t n);

// Elements of 1 to 4 dwords, `stride` bytes apart in source, one after the other in destination. The answer is the end.
std::uint32_t* __glNativeCopy1(std::uint32_t* destination, const void* source, std::uint32_t count,
                               std::int32_t stride);
std::uint32_t* __glNativeCopy2(std::uint32_t* destination, const void* source, std::uint32_t count,
                               std::int32_t stride);
std::uint32_t* __glNativeCopy3(std::uint32_t* destination, const void* source, std::uint32_t count,
                               std::int32_t stride);
std::uint32_t* __glNativeCopy4(std::uint32_t* destination, const void* source, std::uint32_t count,
                               std::int32_t stride);
std::uint32_t* __glNativeCopy2t0(std::uint32_t* destination, const void* source, std::uint32_t count,
                                 std::int32_t stride);
}
