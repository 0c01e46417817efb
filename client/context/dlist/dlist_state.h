// Display lists, as a context sees them. The lists themselves lie in a name space that several contexts can share.
#pragma once

#include "client/core/forward.h"

struct DisplayList;
struct DisplayListState;
struct PackedVertexBlock;

// Frames call the same lists in the same order, so the lookups of one are the answers for the next.
struct ListLookupCache {
  enum Phase : std::uint32_t { OFF, COUNTING, RECORDING, REPLAYING };
  struct Entry {
    GLuint name;
    DisplayList* list;
  };
  Phase phase = COUNTING;
  Entry* entries = nullptr;
  std::uint32_t cursor = 0;
  std::uint32_t count = 0;  // lookups counted, then entries in use
  std::uint32_t capacity = 0;
};

// What the optimiser may do to a list when it is finished; `passes` has a bit for each pass.
struct ListOptimizerSettings {
  std::uint32_t passes = 0;
  std::uint32_t boxVertices = 200, localBoxVertices = 576;
  std::uint32_t fastArrayPrimitives = 2;
  std::uint32_t treeDraws = 1000, treeDepth = 14;
  std::uint32_t chipVertices = 0;  // blocks with fewer go to the chip as packets
  float boxGuard = 1;
};

using PackedDraw = void (*)(ContextRecord* ctx, const PackedVertexBlock* block);
using PackedMultiDraw = void (*)(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                 std::uint32_t count);

// Draw blocks of packed vertices by the GL calls of which they were made.
extern "C" {
void __glZOXProcessFastDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block);
void __glZOXProcessFastDrawElements(ContextRecord* ctx, const PackedVertexBlock* block);
void __glZOXProcessFastMultiDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                       std::uint32_t count);
void __glZOXProcessFastMultiDrawElements(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                         std::uint32_t count);
}

// What draws the packed blocks of lists now: the routines above, or the chip's. The indirect ones are for blocks that
// the chip has as packets.
struct FastDrawProcs {
  PackedDraw arrays = __glZOXProcessFastDrawArrays;
  PackedMultiDraw multiArrays = __glZOXProcessFastMultiDrawArrays;
  PackedDraw elements = __glZOXProcessFastDrawElements;
  PackedMultiDraw multiElements = __glZOXProcessFastMultiDrawElements;
  PackedDraw indirectArrays = __glZOXProcessFastDrawArrays;
  PackedMultiDraw indirectMultiArrays = __glZOXProcessFastMultiDrawArrays;
  PackedDraw indirectElements = __glZOXProcessFastDrawElements;
  PackedMultiDraw indirectMultiElements = __glZOXProcessFastMultiDrawElements;
};

// Where the next part of the list lies relative to the view volume.
enum class ListBox : std::uint8_t { UNKNOWN, INSIDE, CROSSING, OUTSIDE };

struct ListContext {
  DisplayListState* space = nullptr;  // null: there was no memory for one
  DisplayList* compiling = nullptr;   // null outside glNewList and glEndList
  GLuint name = 0;                    // of the list being compiled; 0 none
  GLenum mode = 0;                    // GL_COMPILE or GL_COMPILE_AND_EXECUTE; 0 none
  std::int32_t depth = 0;             // above 0 exactly while the context reads the name space
  bool gaveWay = false;               // has let a writer in since its outermost list began
  bool writing = false;               // is the name space's writer
  ListBox box = ListBox::UNKNOWN;
  bool unclipped = false;      // all that the running list draws is in view
  bool alternateMode = false;  // for glCallListOstrel; nothing in the driver turns it on
  ListLookupCache cache;
  ListOptimizerSettings optimizer;
  FastDrawProcs draws;
};

extern "C" {
int __glInitDlistState(ContextRecord* ctx);  // 0: out of memory
void __glFreeDlistState(ContextRecord* ctx, int destroying);
void __glShareDlist(ContextRecord* ctx, ContextRecord* other);
}
