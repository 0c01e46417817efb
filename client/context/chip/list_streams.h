// Where the chip finds the vertices of the display-list block that is being drawn.
#pragma once

#include "client/context/chip/stream_control.h"

struct PackedVertexBlock;

struct ListStreams {
  const PackedVertexBlock* block;  // null: none is being drawn
  std::uint32_t first;             // the vertex from which the chip counts
  std::uint32_t count;
  struct Stream {
    const float* current;  // the same for all vertices; null: they bring it
    std::uint32_t dwords, offset;
  } streams[maxStreams];
  std::uint16_t control[maxStreams], swizzle[maxStreams];
};
