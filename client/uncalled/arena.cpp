// Arena allocator: all memory is freed at once.
#include <algorithm>
#include <cstdint>

#include "client/context/context.h"

struct ArenaBlock {
  std::size_t size, used;
  std::uint8_t* data;
  ArenaBlock* next;
};

struct Arena {
  ArenaBlock* first;
  ArenaBlock* current;
};

namespace {

constexpr std::size_t smallestBlock = 0x40000;

ArenaBlock* newBlock(ContextRecord* ctx, std::size_t size) {
  auto* block = static_cast<ArenaBlock*>(ctx->imports.malloc(sizeof(ArenaBlock)));
  if (!block) return nullptr;
  auto* data = static_cast<std::uint8_t*>(ctx->imports.malloc(size));
  if (!data) {
    ctx->imports.free(block);
    return nullptr;
  }
  *block = {size, 0, data, nullptr};
  return block;
}

void freeBlocks(ContextRecord* ctx, ArenaBlock* block) {
  while (block) {
    ArenaBlock* next = block->next;
    ctx->imports.free(block->data);
    ctx->imports.free(block);
    block = next;
  }
}

}  // namespace

extern "C" {

Arena* __glNewArena(ContextRecord* ctx) {
  auto* arena = static_cast<Arena*>(ctx->imports.malloc(sizeof(Arena)));
  if (!arena) return nullptr;
  arena->first = arena->current = newBlock(ctx, smallestBlock);
  if (!arena->first) {
    ctx->imports.free(arena);
    return nullptr;
  }
  return arena;
}

// Null: out of memory; the arena is unchanged.
void* __glArenaAlloc(ContextRecord* ctx, Arena* arena, std::size_t size) {
  const std::size_t rounded = (size & ~std::size_t{7}) + 8;
  if (rounded < size) return nullptr;
  ArenaBlock* block = arena->current;
  if (block->size - block->used < rounded) {
    block = newBlock(ctx, std::max(rounded, smallestBlock));
    if (!block) return nullptr;
    arena->current->next = block;
    arena->current = block;
  }
  void* result = block->data + block->used;
  block->used += rounded;
  return result;
}

void __glArenaFreeAll(ContextRecord* ctx, Arena* arena) {
  freeBlocks(ctx, arena->first->next);
  arena->first->next = nullptr;
  arena->first->used = 0;
  arena->current = arena->first;
}

void __glDeleteArena(ContextRecord* ctx, Arena* arena) {
  freeBlocks(ctx, arena->first);
  ctx->imports.free(arena);
}

}  // extern "C"
