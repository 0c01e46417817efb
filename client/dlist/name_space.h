// The lists of a name space: a hash table, the names in use, the memory, and the lock for all of it. Contexts that
// execute lists are readers, each with one count for its outermost glCallList; whoever changes anything is the writer.
#pragma once

#include <atomic>

#include "client/core/context.h"
#include "client/dlist/heap.h"
#include "client/dlist/packed_vertices.h"
#include "client/dlist/records.h"
#include "client/entry/vertex_heap.h"

// Names first to first + count - 1. The ranges of a name space are sorted and never touch.
struct ListNameRange {
  ListNameRange* next;
  GLuint first, count;
};

// Bits of ListOptimizerSettings::passes.
enum ListPass : std::uint32_t {
  LIST_PASS_PACK = 0x2,  // primitives become blocks of vertices
};

// Ties a packed record to the copy of its vertices in the chip's memory.
struct CachedListBuffer {
  CachedVertexBuffer buffer;  // heap null: there is no copy
  std::uint8_t* link;         // where the record names this buffer; null there: drawn from the list's own copy
  std::uint32_t stride;
  void* extra;
  CachedListBuffer* next;
};

struct DisplayList {
  DisplayList* link;  // in its hash chain
  DisplayListBlock *first, *current;
  GLuint name;
  std::uint32_t bytes;  // of all records; 0: there is nothing to execute
  bool convertFirst;    // its first execution brings the packed records to the chip's memory
  CachedListBuffer* buffers;
};

struct ListLayoutNode {
  ListLayoutNode* next;
  VertexLayout layout;
};

struct DisplayListState {
  DisplayList** buckets;
  std::uint32_t mask;  // buckets less one
  ListNameRange* ranges;
  std::int32_t references;  // contexts
  std::atomic<std::uint32_t> lock;
  DlHeap* heap;
  VertexHeap* vertexHeaps;
  ListLayoutNode* layouts;  // interned by the optimiser
  // A context that gives way to a writer in the middle of a list comes back to it. Until all such are done, lists that
  // have been deleted wait here.
  std::int32_t wayGivers;
  DisplayList* deleted;
};

// Readers count in the low bits; a writer sets the top one and waits for them to leave.
void enterReader(DisplayListState* space);
void leaveReader(DisplayListState* space);

// Makes the context the writer, also in the middle of a list.
class ListWriter {
 public:
  explicit ListWriter(ContextRecord* ctx);
  ~ListWriter();
  ListWriter(const ListWriter&) = delete;
  ListWriter& operator=(const ListWriter&) = delete;

 private:
  ContextRecord* ctx_;
  DisplayListState* space_;
};

// For a context that has ended its outermost list.
void endWayGiving(ContextRecord* ctx);

DisplayList* findList(const DisplayListState* space, GLuint name);

extern "C" {
// All of these as the writer.
void __glDeleteList(ContextRecord* ctx, GLuint name);
void __glFreeList(ContextRecord* ctx, DisplayList* list);
void __glAddListName(ContextRecord* ctx, GLuint name);
int __glInsertList(ContextRecord* ctx, DisplayList* list);
void __glGrowListTable(ContextRecord* ctx);

// Finishes a list: optimises it, drops the unused room, adds up its records.
void __glDisplayListOptimizer(ContextRecord* ctx, DisplayList* list);
void __glInitDisplayListOptimizer(ContextRecord* ctx);
void __glDlistOptSelectPasses(ContextRecord* ctx);
// The name space's record of a layout; null: there was no memory for one.
const VertexLayout* __glDlistOptInternLayout(ContextRecord* ctx, const VertexLayout& layout);
void __glDlistOptPrimitivesToFastArrays(ContextRecord* ctx, DisplayList* list);
// Gives up one vertex buffer of at least this size. 0: there is none.
int __glFreeCachedDLOfSize(ContextRecord* ctx, std::uint32_t size);
}
