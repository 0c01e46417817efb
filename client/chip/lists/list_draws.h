// Draws blocks of display lists with hardware transform. Blocks with a copy in chip memory are read from there, as
// streams or as packets; others are copied into the command buffer. What none of these can draw is replayed call by
// call.
#pragma once

#include "client/context/chip/path_state.h"
#include "client/context/dlist/packed_vertices.h"

// Validates the state for a block whose vertices come from this feed. False: the hardware path does not draw it.
bool prepareListDraw(ContextRecord* ctx, VertexFeed feed, GLenum mode);
// Writes the vertices into the command buffer. False: it cannot, and has drawn nothing.
bool drawListInline(ContextRecord* ctx, const PackedVertexBlock& block, std::uint32_t first, std::uint32_t count);
void replayList(ContextRecord* ctx, const PackedVertexBlock& block, std::uint32_t first, std::uint32_t count);

// Selects the routines that draw display lists.
void installListDraws(ContextRecord* ctx, bool chip);

extern "C" {
void __TavikTCLProcessFastDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block);
void __TavikTCLProcessFastDrawElements(ContextRecord* ctx, const PackedVertexBlock* block);
void __TavikTCLProcessFastMultiDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                          std::uint32_t count);
void __TavikTCLProcessFastMultiDrawElements(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                            std::uint32_t count);
void __TavikTCLProcessIndirectDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block);
void __TavikTCLProcessIndirectDrawElements(ContextRecord* ctx, const PackedVertexBlock* block);
void __TavikTCLProcessIndirectMultiDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                              std::uint32_t count);
void __TavikTCLProcessIndirectMultiDrawElements(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                                std::uint32_t count);
}
