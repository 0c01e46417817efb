// One buffer of a drawable: where it lies, how it is laid out, and how it follows the drawable's size.
#pragma once

#include "abi/word.h"
#include "client/core/forward.h"

struct CMMSurface;

enum TileFlags : std::uint32_t {
  TILE_MACRO = 0x1,
  TILE_MICRO = 0x2,
  TILE_MICRO_SQUARE = 0x4,
};

// The chip's pixel formats, as buffers and copies name them.
enum PixelFormat : std::uint32_t {
  FORMAT_1555 = 3,
  FORMAT_565 = 4,
  FORMAT_8888 = 6,
  FORMAT_332 = 7,
  FORMAT_8 = 8,
  FORMAT_INDEX_8 = 9,
  FORMAT_4444 = 15,
  FORMAT_16 = 16,
  FORMAT_16161616 = 17,
  FORMAT_HALF_4 = 21,
  FORMAT_FLOAT_4 = 22,
  FORMAT_FLOAT_1 = 25,
};

// Words that describe a memory-mapped surface, for the chip and for software; all 0: not mapped.
struct MemoryMappingParams {
  std::uint32_t word[7];
};

// What the chip keeps beside a buffer's pixels: which blocks are compressed, or cleared and not yet written.
enum MaskState : std::uint32_t {
  MASK_NONE = 0,
  MASK_COMPRESSED = 1,
  MASK_NEW = 2,           // depth: its memory has not been initialised
  MASK_READY = 3,         // depth
  MASK_FAST_CLEARED = 3,  // colour: the buffer holds the clear colour and nothing else
};

struct MaskArea {
  std::uint32_t chipOffset;
  std::uint32_t size;
  std::uint32_t height;
  std::uint32_t pitch;
  MaskState state;
};

struct HiZArea {
  std::uint32_t size;
  std::uint32_t chipOffset;
  std::uint32_t width, height;
  std::uint32_t secondSize, secondOffset;  // for a depth test that runs the other way; size 0: there is none
};

enum ResizeFlags : std::uint32_t {  // beside the buffer's bit of BufferMask
  RESIZE_MOVED = 0x20000000,
  RESIZE_SIZE = 0x40000000,
  RESIZE_ALLOCATE = 0x80000000,
};

struct DrawBuf {
  std::int32_t width, height;  // pixels; of a multisampled screen buffer samples
  std::uint32_t bitsPerPixel;
  std::uint8_t* cpuAddress;  // of the drawable's origin
  std::uint8_t* cpuBase;
  std::uint32_t bytesPerPixel, bytesPerPixelLog2;
  std::uint32_t pitchPixels;
  std::int32_t alignedHeight;
  std::uint32_t pitch;        // bytes
  std::uint32_t samplePitch;  // pixels
  Word memory;                // handle or system-memory block; 0 none

  int (*resize)(DrawBuf* buffer, int x, int y, int width, int height, GLDrawable* drawable, std::uint32_t flags);
  int (*free)(DrawBuf* buffer, GLDrawable* drawable);
  void (*freePrivate)(DrawBuf* buffer, GLDrawable* drawable);  // null: there is nothing

  DrawBuf* partner;  // depth and stencil share their memory
  std::uint32_t tileFlags;
  std::uint32_t chipAddress;  // of the drawable's origin
  // Of the whole memory. A pbuffer that is a texture keeps all levels and faces there and draws to one of them.
  std::uint32_t chipBase;
  std::uint32_t baseTileFlags;

  MaskArea mask;
  HiZArea hiZ;
  std::uint32_t clearWord;  // depth: as the chip was told last
  float fastClearColor[4];  // colour, with MASK_FAST_CLEARED

  PixelFormat format;
  CMMSurface* surface;  // null: a screen buffer without memory of its own
  MemoryMappingParams mapping;

  bool renderable;    // by the chip
  bool multisampled;  // it has sample memory
  bool hasMask;
  bool windowSized;  // exactly the drawable, and addressed from its corner; others are a part of the screen
  bool hasHiZ;
  bool screenBuffer;  // the processor sees it linear, whatever its tiling
  bool hasMemory;
  bool mapped;       // by `mapping`
  bool stencilUsed;  // depth: the stencil values have been written or tested that lie with the depths
};

// What the chip makes of a renderbuffer's size.
struct BufferConfigRequest {
  std::uint32_t bits;
  std::int32_t width, height;
  std::uint32_t kind;  // 1 colour, 2 depth
};

struct BufferConfig {
  std::uint32_t pitchPixels, pitch;
  std::int32_t alignedHeight;
  std::uint32_t tileFlags;
};

struct VirtSurf;

extern "C" {
void __glInitDrawBuf(DrawBuf* buffer, std::uint32_t bits);
void __glSetupDrawBufFromBufConfig(DrawBuf* buffer, const BufferConfig* config);
void __glSetupDrawBufFromVirtSurf(DrawBuf* buffer, VirtSurf* storage);
void tnxX11InitMemBuffer(DrawBuf* buffer, GLDrawable* drawable, std::uint32_t bits);  // in system memory
}
