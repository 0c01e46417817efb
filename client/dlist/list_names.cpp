// Which names of lists are in use.
#include "client/context/dlist/name_space.h"
#include "client/context/state/setter.h"
#include "client/dispatch/gl_routines.h"

namespace {

std::uint64_t endOf(const ListNameRange* range) { return std::uint64_t{range->first} + range->count; }

// Behind `link`; null: no memory.
ListNameRange* insertRange(ContextRecord* ctx, ListNameRange** link, GLuint first, GLuint count) {
  auto* const range = static_cast<ListNameRange*>(ctx->imports.malloc(sizeof(ListNameRange)));
  if (range) *range = {*link, first, count}, *link = range;
  return range;
}

void removeRange(ContextRecord* ctx, ListNameRange** link) {
  ListNameRange* const range = *link;
  *link = range->next;
  ctx->imports.free(range);
}

void mergeWithNext(ContextRecord* ctx, ListNameRange* range) {
  if (!range->next || endOf(range) != range->next->first) return;
  range->count += range->next->count;
  removeRange(ctx, &range->next);
}

}  // namespace

extern "C" {

GLuint __glim_GenLists(GLsizei count) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return 0;
  if (count < 0) {
    __glSetError(GL_INVALID_VALUE);
    return 0;
  }
  if (!count || !ctx->lists.space) return 0;
  const ListWriter writer(ctx);
  DisplayListState* const space = ctx->lists.space;
  const auto wanted = static_cast<GLuint>(count);
  if (!space->ranges) return insertRange(ctx, &space->ranges, 1, wanted) ? 1 : 0;
  for (ListNameRange* range = space->ranges; range; range = range->next) {
    const std::uint64_t first = endOf(range);
    if (first + wanted > 0xFFFFFFFF) return 0;
    if (range->next && first + wanted > range->next->first) continue;
    range->count += wanted;
    mergeWithNext(ctx, range);
    return static_cast<GLuint>(first);
  }
  return 0;
}

GLboolean __glim_IsList(GLuint name) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx || !ctx->lists.space) return GL_FALSE;
  enterReader(ctx->lists.space);
  const ListNameRange* range = ctx->lists.space->ranges;
  while (range && endOf(range) <= name) range = range->next;
  const bool used = range && range->first <= name;
  leaveReader(ctx->lists.space);
  return used;
}

void __glim_DeleteLists(GLuint first, GLsizei count) {
  ContextRecord* const ctx = contextOutsideBegin();
  if (!ctx) return;
  if (count < 0) return __glSetError(GL_INVALID_VALUE);
  if (!count || !ctx->lists.space) return;
  const ListWriter writer(ctx);
  const std::uint64_t end = std::uint64_t{first} + static_cast<GLuint>(count);
  for (ListNameRange** link = &ctx->lists.space->ranges; *link && (*link)->first < end;) {
    ListNameRange* const range = *link;
    const std::uint64_t rangeEnd = endOf(range);
    const std::uint64_t low = std::max<std::uint64_t>(first, range->first), high = std::min(end, rangeEnd);
    for (std::uint64_t name = low; name < high; ++name) __glDeleteList(ctx, static_cast<GLuint>(name));
    if (low < high) {
      if (low == range->first && high == rangeEnd) {
        removeRange(ctx, link);
        continue;
      }
      if (low == range->first) {
        range->first = static_cast<GLuint>(high);
        range->count = static_cast<GLuint>(rangeEnd - high);
      } else if (high == rangeEnd ||
                 insertRange(ctx, &range->next, static_cast<GLuint>(high), static_cast<GLuint>(rangeEnd - high))) {
        range->count = static_cast<GLuint>(low - range->first);
      }  // else the names stay reserved, as there is no memory to tell them apart
    }
    link = &range->next;
  }
}

void __glAddListName(ContextRecord* ctx, GLuint name) {
  ListNameRange** link = &ctx->lists.space->ranges;
  while (*link && endOf(*link) < name) link = &(*link)->next;
  ListNameRange* const range = *link;
  if (range && name >= range->first) {
    if (name < endOf(range)) return;
    ++range->count;
    mergeWithNext(ctx, range);
  } else if (range && name == range->first - 1) {
    --range->first;
    ++range->count;
  } else {
    insertRange(ctx, link, name, 1);
  }
}

}  // extern "C"
