// How a context reads and writes the buffers of its drawable. A record stays with the context; the DrawBuf in it comes
// and goes with the drawable.
#pragma once

#include "client/core/forward.h"

struct FragmentRecord;
struct SurfaceRectangle;

struct BufferRecord {
  DrawBuf* surface;  // null: the drawable has none, or none is bound
  DrawBuf* (*makeCurrent)(BufferRecord* record, DrawBuf* surface, ContextRecord* ctx);
  void (*loseCurrent)(BufferRecord* record, ContextRecord* ctx);
  void (*release)(BufferRecord* record, ContextRecord* ctx);  // null: never set up
};

enum ColorChannel : int { RED = 0, GREEN = 1, BLUE = 2, ALPHA = 3 };

// Up to 32 pixels side by side in memory, and the colour of the first one.
struct ColorRow {
  std::uint8_t* pixels;
  const float (*colors)[4];
  std::int32_t count;
  std::uint32_t mask;  // bit 31 is the first one: those that are stored
};

struct ColorBufferRecord : BufferRecord {
  bool isFloat;
  std::int32_t bitsPerPixel;
  std::int32_t bits[4];  // by ColorChannel, as all arrays here
  std::int32_t shift[4];
  std::uint32_t mask[4];
  std::uint32_t maximum[4];
  float scale[4];  // colours on their way through the rasteriser run from 0 to this
  float inverseScale[4];
  std::uint32_t writeMask, keepMask;  // bits of a pixel that a store takes from the new value and from the old one
  void (*pick)(ContextRecord* ctx, ColorBufferRecord* record);
  void (*storeFragment)(ContextRecord* ctx, FragmentRecord* fragment);
  void (*fetchForBlend)(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, float color[4]);
  void (*fetch)(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, float color[4]);
  void (*readSpan)(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, float (*colors)[4], int count);
  void (*returnSpan)(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, const std::int16_t (*accum)[4],
                     float value, int count);
  std::uint8_t (*storeSpan)(ContextRecord* ctx);
  std::uint8_t (*storeStippledSpan)(ContextRecord* ctx);
  // The same for several rows. Null: their pixels are not simply replaced.
  void (*storeRows)(const ColorBufferRecord* record, const ColorRow* rows, int count);
  void (*clear)(ContextRecord* ctx, ColorBufferRecord* record);
  void (*clearRectangle)(ContextRecord* ctx, ColorBufferRecord* record, int x0, int y0, int x1, int y1);  // may be null

  // Pixels that the chip neither blends nor tests.
  bool isWide() const { return isFloat || bitsPerPixel > 32; }
};

// Up to 32 pixels side by side in memory, and the depth of the first fragment.
struct DepthRow {
  std::uint8_t* pixels;
  std::int64_t z;
  std::int32_t count;
  std::int32_t room;   // of that many pixels the window owns all: those behind the row may be written as they were
  std::uint32_t mask;  // bit 31 is the first one: those to be tested, and afterwards those that have passed
};

struct DepthBufferRecord : BufferRecord {
  std::int32_t bits;  // 0: no depth buffer
  std::uint32_t ones;
  std::uint32_t scale;  // fragments carry their depth times this
  GLenum func;
  void (*pick)(ContextRecord* ctx, DepthBufferRecord* record, int index);
  int (*test)(ContextRecord* ctx, DepthBufferRecord* record, int x, int y, std::uint32_t z);  // and write
  // The same for rows, whose depths grow by `step` from pixel to pixel.
  void (*testRows)(const DepthBufferRecord* record, DepthRow* rows, int count, std::int64_t step);
  void (*clear)(ContextRecord* ctx, DepthBufferRecord* record);
  int (*store)(ContextRecord* ctx, DepthBufferRecord* record, int x, int y, std::uint32_t z);
  std::uint32_t (*fetch)(ContextRecord* ctx, DepthBufferRecord* record, int x, int y);
};

// Front faces first in every pair.
struct StencilBufferRecord : BufferRecord {
  std::int32_t bits;           // 0: no stencil buffer
  std::int32_t valueByte;      // of its pixel's bytes
  std::uint8_t* passTable[2];  // by stencil value; null until the first validation
  std::uint8_t* failTable[2];
  std::uint8_t* depthFailTable[2];
  std::uint8_t* depthPassTable[2];
  void (*pick)(ContextRecord* ctx, StencilBufferRecord* record);
  void (*store)(ContextRecord* ctx, StencilBufferRecord* record, int x, int y, std::uint32_t value, int facing);
  std::uint32_t (*fetch)(ContextRecord* ctx, StencilBufferRecord* record, int x, int y);
  int (*test)(ContextRecord* ctx, StencilBufferRecord* record, int x, int y, int facing);
  void (*fail)(ContextRecord* ctx, StencilBufferRecord* record, int x, int y, int facing);
  void (*depthFail)(ContextRecord* ctx, StencilBufferRecord* record, int x, int y, int facing);
  void (*depthPass)(ContextRecord* ctx, StencilBufferRecord* record, int x, int y, int facing);
  void (*clear)(ContextRecord* ctx, StencilBufferRecord* record);
};

struct AccumBufferRecord : BufferRecord {
  std::int32_t bits[4];
  int (*pick)(ContextRecord* ctx, AccumBufferRecord* record);
  void (*clear)(ContextRecord* ctx, AccumBufferRecord* record);
  void (*accumulate)(ContextRecord* ctx, AccumBufferRecord* record, float value);
  void (*load)(ContextRecord* ctx, AccumBufferRecord* record, float value);
  void (*giveBack)(ContextRecord* ctx, AccumBufferRecord* record, float value);
  void (*multiply)(ContextRecord* ctx, AccumBufferRecord* record, float value);
  void (*add)(ContextRecord* ctx, AccumBufferRecord* record, float value);
};

constexpr int maxAuxBuffers = 4;

struct BufferRecords {
  ColorBufferRecord front, back, frontRight, backRight;
  ColorBufferRecord aux[maxAuxBuffers];
  ColorBufferRecord resolve;  // where a multisampled buffer is read
  StencilBufferRecord stencil;
  DepthBufferRecord depth;
  AccumBufferRecord accum;
};

extern "C" {
void __glInitBuffer(BufferRecord* record, ContextRecord* ctx);
DrawBuf* __glMakeCurrentBuffer(BufferRecord* record, DrawBuf* surface, ContextRecord* ctx);
void __glLoseCurrentBuffer(BufferRecord* record, ContextRecord* ctx);
void __glMakeCurrentBuffers(ContextRecord* ctx);
void __glLoseCurrentBuffers(ContextRecord* ctx);
void __glFreeBufData(ContextRecord* ctx);
int __glUpdateWindowSize(ContextRecord* ctx);
// Until it is restored, the read buffer is the resolved one, of which `pixels` are made. Their rows run from the bottom
// up, as GL counts.
void __glZOXFSAAModifyReadBuffer(ContextRecord* ctx, int skipResolve, const SurfaceRectangle* pixels);
void __glZOXFSAARestoreReadBuffer(ContextRecord* ctx);

// Of the software rasteriser
void __glInitRGB(ContextRecord* ctx, int redBits, int greenBits, int blueBits, int alphaBits, int bitsPerPixel,
                 std::uint32_t redMask, std::uint32_t greenMask, std::uint32_t blueMask, std::uint32_t alphaMask,
                 int isFloat, ColorBufferRecord* record);
void __glInitDepth(ContextRecord* ctx, int bits, DepthBufferRecord* record);
void __glInitStencil8(StencilBufferRecord* record, ContextRecord* ctx);
void __glInitStencil8Low(StencilBufferRecord* record, ContextRecord* ctx);
void __glInitAccum64(AccumBufferRecord* record, ContextRecord* ctx);
void __glValidateZCount(ContextRecord* ctx, DepthBufferRecord* record);
}
