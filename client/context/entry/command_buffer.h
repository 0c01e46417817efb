// Where a context writes what the chip is to do. Packets go to `write`; code that needs room calls `reserve` of
// client/context/chip/packets.h, which submits a full buffer and goes on in the next one.
#pragma once

#include "abi/drm_connection.h"
#include "client/context/entry/time_stamp.h"

// Vertices of the immediate mode lie in a buffer of their own, beside the packets that name them.
struct VertexBuffer {
  std::uint32_t* begin;
  std::uint32_t* end;
  std::uint32_t* write;
  std::uint32_t size;      // bytes
  IndirectBuffer* buffer;  // null: the context has none
  std::uint32_t chipAddress;
  std::uint32_t largestSize;  // that it may grow to
  std::uint32_t wantedSize;   // of the next one
  bool keep;                  // a draw that is being written refers to it: a submission leaves it alone
  bool invalid;               // a submission claims another one even if nothing was written into this
};

struct CommandBuffer {
  std::uint32_t* begin;
  std::uint32_t* write;
  std::uint32_t* hardEnd;    // behind it there is room for what closes a primitive and the buffer, and for nothing else
  std::uint32_t* primitive;  // first data word of the open immediate-mode primitive
  std::uint32_t* flushMark;  // behind the state that every buffer starts with: nothing beyond it, nothing to submit
  std::uint32_t* drawMark;   // the same, moved on by writers whose words are no reason to draw again
  TimeStampTracker* tracker;
  Stamp lastSubmitted;
  bool submissionEnabled;  // else what was written is dropped
  IndirectBuffer* buffer;  // null: the context has none, and nothing can be written
  bool noClip;             // internal passes: draw past the window's clip rectangles
  VertexBuffer vertices;
  std::uint32_t* shadow;   // in cached memory; null: the packets go straight into the buffer
  std::uint32_t* mapping;  // of the buffer itself, while there is a shadow
  std::uint32_t chipAddress;

  std::uint32_t room;        // bytes for array draws behind the starting state, at most 32764; 0 not measured
  std::uint32_t hookCookie;  // belongs to the drawable's packet hook
  bool loadingContext;       // its starting state is being written

  std::size_t roomLeft() const { return write < hardEnd ? static_cast<std::size_t>(hardEnd - write) : 0; }  // dwords
};

extern "C" {
int __glZOXAllocBuffers(ContextRecord* ctx);  // 0: no buffer to be had
int __glZOXFreeBuffers(ContextRecord* ctx);
void __glZOXSubmitBM(ContextRecord* ctx);
int __glZOXNextBuffer(ContextRecord* ctx);
void __glZOXInitIndirectBuffer(ContextRecord* ctx);
int __glZOXWaitForTimestamp(ContextRecord* ctx);  // until all that was submitted is drawn
void __glSubmitIfMultisubmitPossible(ContextRecord* ctx);
void __glZOXWaitChipIdle(ContextRecord* ctx);
void __glZOXFlushHDPReadCache(ContextRecord* ctx);  // the processor then sees what the chip has drawn
void __glZOXFlushToPrimary(ContextRecord* ctx);     // brings front-buffer drawing to the window
void __glDRMReadRegister(DRMConnection* connection, std::uint32_t index, std::uint32_t* value);  // dword index
std::uint32_t __glDRMWriteRegister(DRMConnection* connection, std::uint32_t index, std::uint32_t value);
void ErrorMessage();
void __glZOXUpdateDeferredStateNotSupported();

// The vertex buffer
int __glZOXTCLAllocVertexBuffer(ContextRecord* ctx);
void __glZOXTCLCleanupVertexBuffer(ContextRecord* ctx);
void __glZOXTCLFreeVertexBuffer();
// The chip's address of room for vertices, with room for packets beside it; 0 and *ok 0 when there is none.
std::uint32_t __glZOXTCLGetSpaceImmediate(ContextRecord* ctx, std::uint32_t commandDwords, std::uint32_t vertexDwords,
                                          int* ok);

// Capture and replay
int __glZOXDumpBuffers(ContextRecord* ctx, int singleFile, int withAddresses);
void __glZOXCheckBuffer(ContextRecord* ctx);
int __glZOXPlayRecordedBuffer(ContextRecord* ctx);
void __glZOXDumpBuffersIfAdapterHangs(ContextRecord* ctx);
}
