// What happens to a list once, when glEndList comes, and how the chip's memory gets back what lists have of it.
#include <cstring>

#include "client/dlist/name_space.h"
#include "client/entry/device.h"

extern "C" {

void __glDlistOptSelectPasses(ContextRecord* ctx) {
  if (GetDefaultAndReadRegistry(nullptr, "PackLists") & 1) ctx->lists.optimizer.passes |= LIST_PASS_PACK;
}

void __glInitDisplayListOptimizer(ContextRecord* ctx) {
  ctx->lists.optimizer = {};
  __glDlistOptSelectPasses(ctx);
}

void __glDisplayListOptimizer(ContextRecord* ctx, DisplayList* list) {
  if (ctx->lists.optimizer.passes & LIST_PASS_PACK) __glDlistOptPrimitivesToFastArrays(ctx, list);
  list->bytes = 0;
  for (DisplayListBlock** link = &list->first; *link; link = &(*link)->next) {
    DisplayListBlock* block = *link;
    list->bytes += block->used;
    void* const memory = DlHeapReAlloc(ctx->lists.space->heap, block, sizeof(DisplayListBlock) + block->used);
    if (!memory) continue;
    if (list->current == block) list->current = static_cast<DisplayListBlock*>(memory);
    *link = block = static_cast<DisplayListBlock*>(memory);
    block->capacity = block->used;
  }
}

int __glFreeCachedDLOfSize(ContextRecord* ctx, std::uint32_t size) {
  DisplayListState* const space = ctx->lists.space;
  if (!space) return 0;
  const ListWriter writer(ctx);
  for (std::uint32_t bucket = 0; bucket <= space->mask; ++bucket)
    for (DisplayList* list = space->buckets[bucket]; list; list = list->link)
      for (CachedListBuffer* cached = list->buffers; cached; cached = cached->next) {
        if (!cached->buffer.heap || cached->buffer.size < size) continue;
        __glZOXTCLFreeCachedVertexBuffer(ctx, &cached->buffer);
        cached->buffer.heap = nullptr;
        std::memset(cached->link, 0, sizeof(void*));
        return 1;
      }
  return 0;
}

}  // extern "C"
