// Primitives that the optimiser has packed: a header, the vertices with all their attributes, and, where there are any,
// indices and a table of draws. The records are aligned to words only.
#pragma once

#include "client/context/dlist/dlist_state.h"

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

// One of a block's primitives: vertices, or indices of which each counts from the first vertex.
struct PackedPrimitive {
  GLenum mode;
  std::uint32_t first, vertices, firstIndex, indices;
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
  // Where each has a mode of its own.
  const std::uint32_t* modes() const { return table(indices ? 4 : 2); }
  PackedPrimitive primitive(std::uint32_t i) const {
    const auto all = static_cast<GLenum>(mode);
    if (draws < 2) return {all, 0, vertices, 0, indices};
    const GLenum own = mode == -1 ? modes()[i] : all;
    if (!indices) return {own, table(0)[i], table(1)[i], 0, 0};
    return {own, table(0)[i], table(1)[i], table(2)[i], table(3)[i]};
  }
  std::size_t bytes() const {
    const std::size_t tables = draws < 2 ? 0 : (indices ? 4u : 2u) + (mode == -1);
    return sizeof *this + std::size_t{vertices} * stride + (2 * std::size_t{indices} + 3) / 4 * 4 + 4 * tables * draws;
  }
};

extern "C" {
// By the block's format. They make the calls of which the block was made.
extern const PackedDraw pfnProcessFastDrawArrays[PACKED_FORMATS_COUNT];
extern const PackedDraw pfnProcessFastDrawElements[PACKED_FORMATS_COUNT];
extern const PackedMultiDraw pfnProcessFastMultiDrawArrays[PACKED_FORMATS_COUNT];
extern const PackedMultiDraw pfnProcessFastMultiDrawElements[PACKED_FORMATS_COUNT];
}
