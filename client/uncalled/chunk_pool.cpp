// Allocates records of one size from large blocks.
#include <algorithm>
#include <bit>

#include "client/context/entry/entry_state.h"
#include "client/context/entry/vertex_heap.h"

namespace {

// The last word of a free chunk points to the next one.
void*& nextFree(const ChunkPool* pool, void* chunk) {
  return *reinterpret_cast<void**>(static_cast<std::uint8_t*>(chunk) + pool->chunkSize - sizeof(void*));
}

// The record of a block is stored after its chunks.
ChunkBlock* recordOf(const ChunkPool* pool, void* memory) {
  return reinterpret_cast<ChunkBlock*>(static_cast<std::uint8_t*>(memory) +
                                       std::size_t{pool->chunksPerBlock} * pool->chunkSize);
}
std::uint8_t* memoryOf(const ChunkPool* pool, ChunkBlock* block) {
  return reinterpret_cast<std::uint8_t*>(block) - std::size_t{pool->chunksPerBlock} * pool->chunkSize;
}

void link(ChunkPool* pool, ChunkBlock* block) {
  block->previous = nullptr;
  block->next = pool->blocks;
  if (pool->blocks) pool->blocks->previous = block;
  pool->blocks = block;
}

void unlink(ChunkPool* pool, ChunkBlock* block) {
  (block->previous ? block->previous->next : pool->blocks) = block->next;
  if (block->next) block->next->previous = block->previous;
}

bool addBlock(ChunkPool* pool) {
  auto* memory = static_cast<std::uint8_t*>(tnxx11AlignedMalloc(pool->blockSize, pool->blockAlignment));
  if (!memory) return false;
  ChunkBlock* block = recordOf(pool, memory);
  *block = {nullptr, nullptr, nullptr, pool->chunksPerBlock};
  for (std::uint32_t i = pool->chunksPerBlock; i-- > 0;) {
    void* chunk = memory + std::size_t{i} * pool->chunkSize;
    nextFree(pool, chunk) = block->firstFree;
    block->firstFree = chunk;
  }
  link(pool, block);
  return true;
}

}  // namespace

extern "C" {

void __ZOXChunkInit(ChunkPool* pool, std::uint32_t objectSize, std::uint32_t alignment, std::uint32_t blockBytes) {
  alignment = std::max(alignment, std::uint32_t{alignof(void*)});
  pool->blocks = nullptr;
  pool->chunkSize = (objectSize + std::uint32_t{sizeof(void*)} + alignment - 1) / alignment * alignment;
  const std::uint32_t room = std::max(blockBytes, std::uint32_t{sizeof(ChunkBlock)}) - sizeof(ChunkBlock);
  pool->chunksPerBlock = std::max(room / pool->chunkSize, 1u);
  pool->blockSize = pool->chunksPerBlock * pool->chunkSize + std::uint32_t{sizeof(ChunkBlock)};
  pool->blockAlignment = std::bit_ceil(pool->blockSize);
}

void* __ZOXChunkAlloc(ChunkPool* pool) {
  if (!pool->blocks && !addBlock(pool)) return nullptr;
  ChunkBlock* block = pool->blocks;
  void* chunk = block->firstFree;
  block->firstFree = nextFree(pool, chunk);
  if (--block->freeCount == 0) unlink(pool, block);
  return chunk;
}

void __ZOXChunkFree(ChunkPool* pool, void* chunk) {
  const auto start = reinterpret_cast<std::uintptr_t>(chunk) & ~(std::uintptr_t{pool->blockAlignment} - 1);
  ChunkBlock* block = recordOf(pool, reinterpret_cast<void*>(start));
  nextFree(pool, chunk) = block->firstFree;
  block->firstFree = chunk;
  const bool wasFull = block->freeCount++ == 0;
  if (block->freeCount == pool->chunksPerBlock) {
    if (!wasFull) unlink(pool, block);
    tnxx11AlignedFree(memoryOf(pool, block));
  } else if (wasFull) {
    link(pool, block);
  }
}

void __ZOXChunkCleanup(ChunkPool*) {}

}  // extern "C"
