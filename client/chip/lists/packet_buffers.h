// Blocks of display lists that are stored as packets in chip memory.
#pragma once

#include "client/context/dlist/packed_vertices.h"

constexpr std::uint32_t packetFrame = 16;  // bytes that open a primitive and close it

struct PacketRange {
  std::uint32_t offset, bytes;
};
PacketRange packetsOf(const PackedVertexBlock& block, std::uint32_t first, std::uint32_t count);
