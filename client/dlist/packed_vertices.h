// Primitives that the optimiser has packed: a header, the vertices with all their attributes, and, where there are any,
// indices and a table of draws. The records are aligned to words only.
#pragma once

#include "client/core/forward.h"

struct CachedListBuffer;

// Where each attribute lies in a vertex. Equal layouts are one record of the name space.
struct VertexLayout {
  struct Attribute {
    std::uint32_t offset : 13, size : 3, : 16;  // bytes, components; size 0: absent
    bool operator==(const Attribute&) const = default;
  };
  Attribute attributes[28];
  bool operator==(const VertexLayout&) const = default;
};
enum LayoutPlace : int { LAYOUT_POSITION = 0, LAYOUT_NORMAL = 5, LAYOUT_COLOR = 10, LAYOUT_COORDINATES = 18 };

// A block's format: which attributes follow each other in a vertex.
enum PackedFormat : std::uint32_t {
  PACKED_FOUR = 1,  // components of the position; else three
  PACKED_NORMALS = 2,
  PACKED_COLOR_BYTES = 4,
  PACKED_COLOR_3 = 8,
  PACKED_COLOR_4 = 12,      // the same bits
  PACKED_COORDINATES = 16,  // times their number, on the first unit
  PACKED_UNITS = 80,        // several units, or another one: the layout says which
  PACKED_FORMATS_COUNT = 96,
};

struct [[gnu::packed, gnu::aligned(4)]] PackedVertexBlock {
  std::uint32_t draws;
  std::int32_t mode;  // of all draws; -1: each has its own
  std::uint32_t vertices, indices, format;
  const VertexLayout* layout;
  std::uint32_t stride;
  CachedListBuffer* buffer;

  const std::uint8_t* vertex(std::uint32_t i) const {
    return reinterpret_cast<const std::uint8_t*>(this + 1) + std::size_t{stride} * i;
  }
  const GLushort* indexList() const { return reinterpret_cast<const GLushort*>(vertex(vertices)); }
  // Tables of one word for each draw. Without indices: first vertex, count, mode. With them: first vertex, count, first
  // index, number of indices, mode.
  const std::uint32_t* table(std::uint32_t number) const {
    const std::uint8_t* const tables = vertex(vertices) + (2 * std::size_t{indices} + 3) / 4 * 4;
    return reinterpret_cast<const std::uint32_t*>(tables) + std::size_t{number} * draws;
  }
};

using PackedDraw = void (*)(ContextRecord* ctx, const PackedVertexBlock* block);
using PackedMultiDraw = void (*)(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                 std::uint32_t count);

extern "C" {
// By the block's format. They make the calls of which the block was made.
extern const PackedDraw pfnProcessFastDrawArrays[PACKED_FORMATS_COUNT];
extern const PackedDraw pfnProcessFastDrawElements[PACKED_FORMATS_COUNT];
extern const PackedMultiDraw pfnProcessFastMultiDrawArrays[PACKED_FORMATS_COUNT];
extern const PackedMultiDraw pfnProcessFastMultiDrawElements[PACKED_FORMATS_COUNT];

void __glZOXProcessFastDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block);
void __glZOXProcessFastDrawElements(ContextRecord* ctx, const PackedVertexBlock* block);
void __glZOXProcessFastMultiDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                       std::uint32_t count);
void __glZOXProcessFastMultiDrawElements(ContextRecord* ctx, const PackedVertexBlock* block, std::uint32_t first,
                                         std::uint32_t count);

// By the chip's draws from arrays where these can take the block, else by the routines above.
void __TavikTCLProcessFastDrawArrays(ContextRecord* ctx, const PackedVertexBlock* block);
}
