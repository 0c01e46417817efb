// Relocations: words of a command buffer that depend on the window's place or on the buffers behind it. They are
// written with the present values and noted. A submission replaces them by the values of its moment, and commands that
// wait for the swap can be redirected to other buffers.
#pragma once

#include "client/core/forward.h"

enum PumpKind : std::uint32_t {
  PUMP_COLOR_OFFSET = 0,
  PUMP_COLOR_PITCH = 1,
  PUMP_COLOR_MASK_OFFSET = 2,
  PUMP_COLOR_MASK_PITCH = 3,
  PUMP_COLOR_MASK_ENABLE = 4,
  PUMP_DEPTH_OFFSET = 7,
  PUMP_DEPTH_PITCH = 8,
  PUMP_DEPTH_MASK_OFFSET = 9,
  PUMP_DEPTH_MASK_PITCH = 10,
  PUMP_HIZ_OFFSET = 11,
  PUMP_HIZ_OFFSET_2 = 12,
  PUMP_HIZ_PITCH = 13,
  PUMP_VIEWPORT = 14,
  PUMP_SCISSOR = 16,
  PUMP_POINT_RECTANGLE = 20,
  PUMP_WINDOW_OFFSET = 24,
  PUMP_ADD_DEPTH_MASK = 25,
  PUMP_COLOR_MAPPING = 26,
  PUMP_DEPTH_MAPPING = 27,
  PUMP_RECTANGLE = 29,
  PUMP_MASK_CORRECTION = 30,
  PUMP_BAND_COLOR_OFFSET = 31,
  PUMP_BAND_DEPTH_OFFSET = 32,
  PUMP_DEPTH_MASK_CLEARS = 33,
};

constexpr std::uint32_t pumpRecords = 1024;  // at first

struct PumpRecord {
  std::uint32_t word;  // dwords from the buffer's begin
  PumpKind kind;
  union {  // as the word was before a band changed it
    std::uint32_t saved[2];
    float savedFloat[2];
  };
};
static_assert(sizeof(PumpRecord) == 16);

// A rectangle that is drawn as one wide point: places of its words behind the noted one.
enum PointRectangle : std::uint32_t { pointSize = 1, pointX = 4, pointY = 5 };

// The noted word begins a NOP packet with this payload; the packets that clear stripes of the depth mask follow it.
struct DepthMaskClears {
  std::uint32_t count;
  std::uint32_t maskOffset, maskPitch;  // of the buffer that they are for
  std::uint32_t moved;                  // what a band has taken off the offsets
  std::uint32_t spare[3];
  struct Packet {
    std::uint32_t header, offset, units, value;
  } packets[];
};

struct DoublePumpBuf {
  PumpRecord* begin;
  PumpRecord* end;
  std::uint32_t capacity;  // records
  bool bandReplay;         // the frame is going to be drawn in bands
};

// What is kept of a submitted buffer.
struct SubmittedBuffer {
  std::uint32_t* commands;
  PumpRecord* records;
  std::uint32_t recordCount;
  DrawBuf* color[4];
  DrawBuf* depth;  // or the stencil buffer
};

// Notes `position`. `saved` is what replay and relocation need beside the word itself: an address, an index.
void recordWord(ContextRecord* ctx, std::uint32_t* position, PumpKind kind, std::uint32_t saved0 = 0,
                std::uint32_t saved1 = 0);

extern "C" {
int __TavikUpdateDeferredState(ContextRecord* ctx);
std::uint32_t* __TavikRecordVPortXFormInDoublePumpBuf(ContextRecord* ctx, std::uint32_t* position, int word);
std::uint32_t* __TavikRecordScissorInDoublePumpBuf(ContextRecord* ctx, std::uint32_t* position, int word);
std::uint32_t* __TavikRecordGAOffsetInDoublePumpBuf(ContextRecord* ctx, std::uint32_t* position, int word);
std::uint32_t* __TavikRecordRectangleInDoublePumpBuf(ContextRecord* ctx, std::uint32_t* position, float y0, float y1);
void __TavikResetDoublePumpBuf(ContextRecord* ctx);
void __TavikSaveDoublePumpBufInIBuf(ContextRecord* ctx, SubmittedBuffer* entry, int detach);
void __TavikUpdateQueueAtSubmit(ContextRecord* ctx, int one, int x, int y, int width, int height);
void __TavikUpdateQueueAtSwap(GLDrawable* drawable, SubmittedBuffer* entry, int x, int y);
void __TavikRelocateQueuedBuffer(GLDrawable* drawable, SubmittedBuffer* entry, int swap, int x, int y);
void __TavikDoAMultiPumpPass(GLDrawable* drawable, SubmittedBuffer* entry, int firstRow, int lastRow);
void __TavikDoMultiPumpPassAbort(GLDrawable* drawable, SubmittedBuffer* entry);
}
