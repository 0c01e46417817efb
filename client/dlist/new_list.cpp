// glNewList and glEndList, and memory for the commands between them.
#include "client/context/dlist/name_space.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

namespace {

DisplayListBlock* newBlock(ContextRecord* ctx, std::uint32_t capacity) {
  const ListWriter writer(ctx);
  return __glNewItem(ctx, capacity);
}

void dropBlocks(DlHeap* heap, DisplayList* list) {
  while (DisplayListBlock* block = list->first) {
    list->first = block->next;
    DlHeapFree(heap, block);
  }
  list->current = nullptr;
}

// Adds the list to the name space and optimises it. Also called if memory runs out before glEndList.
void finishList(ContextRecord* ctx) {
  DisplayList* const list = ctx->lists.compiling;
  {
    const ListWriter writer(ctx);
    __glDeleteList(ctx, list->name);
    __glAddListName(ctx, list->name);
    __glInsertList(ctx, list);
    __glDisplayListOptimizer(ctx, list);
    if (!list->bytes) dropBlocks(ctx->lists.space->heap, list);
  }
  ctx->lists.compiling = nullptr;
  ctx->lists.name = ctx->lists.mode = 0;
  __glSetCurrentDispatch(ctx, ctx->dispatch.baseDispatch);
}

}  // namespace

extern "C" {

void __glim_NewList(GLuint name, GLenum mode) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  if (ctx->lists.compiling) return __glSetError(GL_INVALID_OPERATION);
  if (!name) return __glSetError(GL_INVALID_VALUE);
  if (mode != GL_COMPILE && mode != GL_COMPILE_AND_EXECUTE) return __glSetError(GL_INVALID_ENUM);
  if (!ctx->lists.space) return __glSetError(GL_OUT_OF_MEMORY);
  {
    const ListWriter writer(ctx);
    DlHeap* const heap = ctx->lists.space->heap;
    // The header is allocated first: the unused end of the block can then merge with the free space after it.
    void* const memory = DlHeapAlloc(heap, sizeof(DisplayList));
    if (!memory) return;
    DisplayListBlock* const block = __glNewItem(ctx, listBlockBytes);
    if (!block) return DlHeapFree(heap, memory);
    ctx->lists.compiling = new (memory) DisplayList{.first = block, .current = block, .name = name};
  }
  ctx->lists.name = name;
  ctx->lists.mode = mode;
  __glSetCurrentDispatch(ctx, &ctx->dispatch.listCompileDispatch);
}

void __glim_EndList() {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  if (!ctx->lists.compiling) return __glSetError(GL_INVALID_OPERATION);
  finishList(ctx);
}

void __glim_ListBase(GLuint base) {
  if (ContextRecord* const ctx = contextOutsideBegin()) ctx->attribs.list.base = base;
}

void __glMakeSpaceInList(ContextRecord* ctx, std::uint32_t bytes) {
  DisplayList* const list = ctx->lists.compiling;
  if (list->current->capacity - list->current->used >= bytes) return;
  const std::uint64_t capacity = (std::uint64_t{bytes} + listBlockBytes - 1) / listBlockBytes * listBlockBytes;
  DisplayListBlock* block = nullptr;
  if (capacity <= 0x7FFFFFFF)
    block = newBlock(ctx, static_cast<std::uint32_t>(capacity));
  else
    __glSetError(GL_OUT_OF_MEMORY);
  if (!block) return finishList(ctx);
  list->current->next = block;
  list->current = block;
}

DisplayListBlock* __glNewItem(ContextRecord* ctx, std::uint32_t bytes) {
  const std::uint32_t capacity = std::max(bytes, listBlockBytes);
  void* const memory = DlHeapAlloc(ctx->lists.space->heap, sizeof(DisplayListBlock) + capacity);
  return memory ? new (memory) DisplayListBlock{nullptr, 0, capacity} : nullptr;
}

}  // extern "C"
