// The optimiser of finished lists. It looks at a list once and then runs those passes that are worth it; each writes
// the list anew.
#pragma once

#include <array>

#include "client/context/dlist/name_space.h"

// Bits of ListOptimizerSettings::passes and ListAnalysis::passes, in the order in which they run.
enum ListPass : std::uint32_t {
  LIST_HOIST = 0x1,          // what a primitive sets once goes in front of it
  LIST_PACK = 0x2,           // primitives become blocks of vertices
  LIST_MERGE = 0x4,          // neighbouring blocks become one primitive
  LIST_INDEX = 0x8,          // equal vertices are kept once
  LIST_GATHER = 0x10,        // neighbouring blocks become one block with several primitives
  LIST_TREES = 0x20,         // boxes around the parts of blocks with very many
  LIST_GLOBAL_BOX = 0x40,    // one around all that the list draws
  LIST_LOCAL_BOXES = 0x80,   // several around parts of it
  LIST_CHIP_BUFFERS = 0x100  // the vertices go to memory that the chip reads
};

struct ListAnalysis {
  std::uint32_t passes;  // that promise something
  std::uint32_t primitives;
  std::uint32_t vertices;
  std::uint32_t packed;  // blocks; counted by the passes
};

// By opcode, for all three tables.
using OpcodeClasses = std::array<std::uint8_t, 512>;

extern "C" {
void __glDlistOptAnalyseList(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);
void __glDlistOptHoistPrimitiveAttributes(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);
void __glDlistOptPrimitivesToFastArrays(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);
void __glDlistOptMergeFastArrays(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);
void __glDlistOptIndexFastArrays(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);
void __glDlistOptMergeMultiDraw(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);
void __glDlistOptBuildBoundingTrees(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);
void __glDlistOptInsertGlobalBBox(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);
void __glDlistOptInsertLocalBBoxes(ContextRecord* ctx, DisplayList* list, ListAnalysis* analysis);

// The name space's record of a layout; null: there was no memory for one.
const VertexLayout* __glDlistOptInternLayout(ContextRecord* ctx, const VertexLayout& layout);
}
