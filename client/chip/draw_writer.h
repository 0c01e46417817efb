// Draws of vertices. A DrawWriter reserves command space, and space in the vertex buffer for what the chip fetches from
// there. It updates the current attributes that the draw reads, records the draw for the depth pre-pass and commits it:
//
//   DrawWriter out(ctx, FEED_STREAMS, dwords, vertexDwords);
//   if (!out) return;                              // too long for any buffer: nothing is written, the caller splits it
//   out.at(writeStreams(ctx, out.position()));     // state
//   out.startDraw().word(header).word(control);    // the draw itself
//
// Only glBegin to glEnd is a draw without one: its packets are written call by call (chip/immediate/entries.h). Clears,
// copies and images use PacketWriter; the depth pre-pass leaves a buffer alone that has other draws than those
// recorded.
#pragma once

#include "client/context/chip/double_pump.h"
#include "client/context/chip/packets.h"
#include "client/context/chip/path_state.h"
#include "client/context/chip/z_fill_pass.h"

class DrawWriter : public PacketWriter {
 public:
  DrawWriter(ContextRecord* ctx, VertexFeed feed, std::uint64_t dwords, std::uint32_t vertexDwords = 0)
      : PacketWriter(ctx, reserveDraw(ctx, feed, dwords, vertexDwords), dwords), draw_(position()) {}
  ~DrawWriter() {
    if (context()->chipContext.zFill.batching) [[unlikely]]
      record(context(), draw_, position() + following_, continued_);
  }

  // What has been written so far is state, which the depth pre-pass keeps.
  DrawWriter& startDraw() {
    draw_ = position();
    return *this;
  }
  // The vertices belong to the previous draw, whose end the caller overwrites.
  void continueLast() { continued_ = true; }
  // The rest of the draw is appended later, within the reserved space.
  void append(std::uint32_t dwords) { following_ = dwords; }

 private:
  static std::uint32_t* reserveDraw(ContextRecord* ctx, VertexFeed feed, std::uint64_t dwords,
                                    std::uint32_t vertexDwords) {
    // Fetched vertices take constant attributes from the current ones. Inline vertices replace the chip's current
    // colour, and the fast path's glColor4fv skips a colour that equals the last one written.
    if (feed != FEED_INLINE || ctx->path.applicationFastPath) __TavikUpdateDeferredState(ctx);
    const CommandBuffer& commands = ctx->chipContext.commands;
    return !vertexDwords && commands.roomLeft() >= dwords ? commands.write : makeDrawRoom(ctx, dwords, vertexDwords);
  }
  // Static, like all routines that are not inline, so that a writer stays in registers.
  static void record(ContextRecord* ctx, std::uint32_t* draw, const std::uint32_t* end, bool continued);
  static std::uint32_t* makeDrawRoom(ContextRecord* ctx, std::uint64_t dwords, std::uint32_t vertexDwords);

  std::uint32_t* draw_;
  std::uint32_t following_ = 0;
  bool continued_ = false;
};
