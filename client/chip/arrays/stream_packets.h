// Packets for vertex streams, and the position of their data. Shared by all routines that emit such draws.
#pragma once

#include <algorithm>
#include <span>

#include "client/context/chip/array_streams.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/primitives.h"
#include "client/context/vertex/buffer_mapping.h"

enum StreamOpcode : std::uint32_t {
  OP_DRAW_STREAMS = 0x28,
  OP_STREAMS = 0x2F,
  OP_INDEX_BUFFER = 0x33,
  OP_DRAW_LIST = 0x34,
  OP_DRAW_INDEXED = 0x36
};

constexpr std::uint32_t streamHeader(StreamOpcode opcode, std::uint32_t payload) {
  return operationHeader(static_cast<PacketOpcode>(opcode), payload);
}
constexpr std::uint32_t upTo(std::uint32_t value, std::uint32_t step) { return (value + step - 1) / step * step; }

// For each pair of streams: a dword with both formats, and an address for each.
constexpr std::uint32_t blockDwords(std::uint32_t streams) { return streams + (streams + 1) / 2; }
struct StreamBlock {
  std::uint32_t words[blockDwords(maxStreams)] = {};
  void set(std::uint32_t stream, std::uint32_t dwords, std::uint32_t stride, std::uint32_t address) {
    std::uint32_t* const pair = words + 3 * (stream / 2);
    pair[0] |= (dwords | stride << 8) << 16 * (stream % 2);
    pair[1 + stream % 2] = address;
  }
};

constexpr std::uint32_t indexPort = 0x80000810;

// The draw, and the packet with the address of its indices.
inline std::uint32_t* writeIndexedDraw(std::uint32_t* out, GLenum mode, std::uint32_t count, std::uint32_t indexBytes,
                                       std::uint32_t address) {
  const std::uint32_t aligned = address & ~0x1Cu, skipped = address >> 2 & 7;
  const std::uint32_t dwords = (count * indexBytes + (address & 2) + 3) / 4;
  *out++ = streamHeader(OP_DRAW_INDEXED, 1);
  *out++ = drawControl(FROM_INDICES, __TavikTCLprimToHwTable[mode], count) | (indexBytes == 4 ? WIDE_INDICES : 0);
  *out++ = streamHeader(OP_INDEX_BUFFER, 3);
  *out++ = skipped << 16 | indexPort;
  *out++ = aligned;
  *out++ = dwords + skipped;
  return out;
}
constexpr std::uint32_t indexedDrawDwords = 6;

// Position in the vertex buffer where a draw has reserved space, as the CPU's address and the chip's.
class VertexData {
 public:
  explicit VertexData(ContextRecord* ctx) : buffer_(ctx->chipContext.commands.vertices) {}
  std::uint32_t address() const {
    return buffer_.chipAddress + 4 * static_cast<std::uint32_t>(buffer_.write - buffer_.begin);
  }
  std::uint32_t* write() const { return buffer_.write; }
  void advance(std::uint32_t* end) { buffer_.write = end; }
  void copy(const void* words, std::uint32_t count) {
    std::memcpy(buffer_.write, words, 4 * std::size_t{count});
    buffer_.write += count;
  }

 private:
  VertexBuffer& buffer_;
};

// Replaces the context's stream list for one draw, and restores it afterwards.
class OwnStreamControl {
 public:
  OwnStreamControl(ContextRecord* ctx, const std::uint16_t* control, const std::uint16_t* swizzle, std::uint32_t count)
      : ctx_(ctx),
        control_(ctx->chipContext.streams.control),
        swizzle_(ctx->chipContext.streams.swizzle),
        count_(ctx->chipContext.streams.count) {
    set(control, swizzle, count);
  }
  ~OwnStreamControl() { set(control_, swizzle_, count_); }
  OwnStreamControl(const OwnStreamControl&) = delete;
  OwnStreamControl& operator=(const OwnStreamControl&) = delete;

 private:
  void set(const std::uint16_t* control, const std::uint16_t* swizzle, std::uint32_t count) {
    StreamControlList& streams = ctx_->chipContext.streams;
    streams.control = control;
    streams.swizzle = swizzle;
    streams.count = count;
    __TavikPSCWrite(ctx_);
  }
  ContextRecord* const ctx_;
  const std::uint16_t *const control_, *const swizzle_;
  const std::uint32_t count_;
};

// Keeps buffer objects that the CPU has to read mapped until the end of the draw: mapping one may submit the command
// buffer, and with it a half-written draw.
class MappedArrays {
 public:
  explicit MappedArrays(ContextRecord* ctx) : ctx_(ctx) {
    forEach([this](VertexArrayDescriptor* array) { complete_ &= __glMapVertexBufferObject(ctx_, array) != nullptr; });
  }
  ~MappedArrays() {
    forEach([this](VertexArrayDescriptor* array) { __glUnmapVertexBufferObject(ctx_, array); });
  }
  MappedArrays(const MappedArrays&) = delete;
  MappedArrays& operator=(const MappedArrays&) = delete;
  explicit operator bool() const { return complete_; }

 private:
  template <class Visit>
  void forEach(Visit visit) {
    const AosStreamState& state = ctx_->chipContext.arrays;
    if (!state.usesBuffers) return;
    for (const VertexStream& stream : std::span(state.streams, state.count))
      if (!stream.constant && !stream.inPlace && stream.array->bufferName) visit(stream.array);
  }
  ContextRecord* ctx_;
  bool complete_ = true;
};
