// The packets that name vertex streams and draw from them.
#pragma once

#include "client/chip/arrays/primitives.h"
#include "client/chip/packets.h"
#include "client/chip/stream_control.h"

namespace stream_packets {

enum : std::uint32_t {
  OP_DRAW = 0x28,
  OP_STREAMS = 0x2F,
  OP_INDEX_BUFFER = 0x33,
  OP_DRAW_LIST = 0x34,
  OP_DRAW_INDEXED = 0x36
};
enum : std::uint32_t { FROM_INDICES = 0x10, FROM_STREAMS = 0x20, WIDE_INDICES = 0x800 };  // of a draw's control word
constexpr std::uint32_t REG_STREAMS = 0x20C0, indexPort = 0x80000810;
constexpr std::uint32_t longestStride = 255;  // dwords, that a stream can have

constexpr std::uint32_t header(std::uint32_t opcode, std::uint32_t payload) {
  return operationHeader(static_cast<PacketOpcode>(opcode), payload);
}

// For each pair of streams a word with their formats and one with the address of each.
constexpr std::uint32_t blockDwords(std::uint32_t streams) { return streams + (streams + 1) / 2; }
struct StreamBlock {
  std::uint32_t words[blockDwords(maxStreams)] = {};
  void set(std::uint32_t stream, std::uint32_t dwords, std::uint32_t stride, std::uint32_t address) {
    std::uint32_t* const pair = words + 3 * (stream / 2);
    pair[0] |= (dwords | stride << 8) << 16 * (stream % 2);
    pair[1 + stream % 2] = address;
  }
};

// The draw and the packet that names its indices.
constexpr std::uint32_t indexedDrawDwords = 6;
inline std::uint32_t* writeIndexedDraw(std::uint32_t* out, GLenum mode, std::uint32_t count, std::uint32_t indexBytes,
                                       std::uint32_t address) {
  const std::uint32_t aligned = address & ~0x1Cu, skipped = address >> 2 & 7;
  const std::uint32_t dwords = (count * indexBytes + (address & 2) + 3) / 4;
  *out++ = header(OP_DRAW_INDEXED, 1);
  *out++ =
      count << 16 | (indexBytes == 4 ? std::uint32_t{WIDE_INDICES} : 0) | __TavikTCLprimToHwTable[mode] | FROM_INDICES;
  *out++ = header(OP_INDEX_BUFFER, 3);
  *out++ = skipped << 16 | indexPort;
  *out++ = aligned;
  *out++ = dwords + skipped;
  return out;
}

}  // namespace stream_packets
