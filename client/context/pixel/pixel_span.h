// A pixel transfer in software: one record says where pixels come from, where they go and which procedures change each
// row of them on the way. The caller fills in both sides and hands the record on:
//
//   PixelSpanInfo info{};
//   info.width = ..., info.height = ..., info.depth = 1, info.zoomX = info.zoomY = 1, info.convolutionDimensions = 2;
//   info.src.format = ..., info.src.type = ..., info.src.image = ...;
//   __glLoadUnpackModes(ctx, &info, 0);
//   __glInitUnpacker(ctx, &info);
//   ...the same for info.dst, with __glLoadPackModes (or neutral modes of its own) and __glInitPacker...
//   __glGenericPickCopyImage(ctx, &info, 1);
#pragma once

#include "client/context/pixel/pixel_state.h"

// What a type field may hold besides GL's types. Each element has 16 bits.
enum PixelTypeCode : GLenum {
  PIXEL_TYPE_565 = 0,   // as GL_UNSIGNED_SHORT_5_6_5
  PIXEL_TYPE_X555 = 1,  // the top bit is written as 1 and not read
  PIXEL_TYPE_1555 = 2,  // alpha in the top bit, then red
  PIXEL_TYPE_4444 = 3,  // alpha, red, green, blue from the top
  PIXEL_TYPE_HALF = 5,  // floats without infinities
};

// What a format field may hold besides GL's formats.
enum PixelFormatCode : GLenum {
  PIXEL_FORMAT_RED_ALPHA = 1,
  PIXEL_FORMAT_RED_GREEN = 0x883C,
};

// One side of a transfer. A group is a pixel, an element one number of it.
template <class Byte>
struct PixelImage {
  GLenum format, type;
  Byte* image;
  Byte* current;                                                // the row that comes next
  std::ptrdiff_t rowIncrement, groupIncrement, imageIncrement;  // bytes
  std::int32_t components;                                      // elements to a group
  std::int32_t elementSize;
  bool swapBytes, lsbFirst;
  std::int32_t skipPixels, skipRows, skipImages;
  std::int32_t lineLength, imageHeight;  // in memory
  std::int32_t alignment;
  bool direct;            // nothing to swap, and bits start at a byte
  std::int32_t startBit;  // of a bitmap's rows
};

using SpanProc = void (*)(ContextRecord* ctx, PixelSpanInfo* info, const void* in, void* out);
using SpanReadProc = void (*)(ContextRecord* ctx, PixelSpanInfo* info, void* out);
using SpanRenderProc = void (*)(ContextRecord* ctx, PixelSpanInfo* info, const void* in);
// Adds what the filter's rows make of one row of the image to the accumulators, from `accumulator` on.
using ConvolveRowsProc = void (*)(ContextRecord* ctx, int row, const ConvolutionFilterRecord* filter,
                                  int firstFilterRow, int lastFilterRow, int width, int height, const float* in,
                                  int accumulator, float** accumulators);

constexpr int maxSpanProcs = 20;  // with every stage that there is

struct PixelSpanInfo {
  PixelImage<const std::uint8_t> src;
  PixelImage<std::uint8_t> dst;

  float zoomX, zoomY;
  std::int32_t width, height, depth;  // of what is read: the image, or the framebuffer's rectangle
  std::int32_t rowWidth;              // groups in a row on its way: convolution and shrinking take some away
  float readX, readY;                 // where in the window the next row is read
  float x, y;                         // where it goes
  std::int32_t startCol, startRow, endCol, columns, rows;
  bool overlap;  // of what is read and what is written
  std::int32_t rowAdd, colAdd;
  std::int32_t* pixelArray;  // columns of each group, or groups from one that is kept to the next

  std::int32_t spanProcCount;
  SpanReadProc readProc;
  SpanProc spanProcs[maxSpanProcs];
  SpanRenderProc renderProc;

  // What the caller wants; __glInitUnpacker and __glInitPacker set the usual.
  bool zeroFillAlpha;       // a format without alpha gets 0 for it
  bool clampValues;         // signed and float sources
  bool clampToSignedRange;  // floats, just before packing
  bool scaledValues;        // colours run to the draw buffer's maximum, not to 1
  bool rawValues;           // no colours: numbers stay as they are

  std::int32_t convolutionDimensions;
  bool imagingStages;
  std::int32_t convolutionRow, convolutionSkipRows, convolutionExtraRows, convolutionStage;
  const ConvolutionFilterRecord *convolutionFilter, *emptyConvolutionFilter;
  float* convolutionRowBuffers[16];  // one for each row of the filter
  ConvolveRowsProc convolveRows;
};

enum SpanEnd : std::int32_t { SPAN_FRAMEBUFFER = 1, SPAN_MEMORY = 2 };
enum SpanOperation : std::int32_t {
  SPAN_DRAW_PIXELS = 1,
  SPAN_READ_PIXELS = 2,
  SPAN_COPY_PIXELS = 3,
  SPAN_READ_IMAGE = 4,  // from the framebuffer into a texture, a table or a filter
  SPAN_COPY_IMAGE = 5,  // from memory to memory
};

struct PixelSpanRequest {
  SpanEnd sourceKind, destinationKind;
  SpanOperation operation;
  bool applyTransfer;  // glPixelTransfer and the imaging subset
  SpanReadProc readProc;
  SpanRenderProc renderProc;
};

extern "C" {
int __glElementsPerGroup(GLenum format, GLenum type);
int __glBytesPerElement(GLenum type);  // 0: no such type

void __glLoadUnpackModes(ContextRecord* ctx, PixelSpanInfo* info, int packed);  // packed: an image without gaps
void __glLoadPackModes(ContextRecord* ctx, PixelSpanInfo* info);
int __glInitUnpacker(ContextRecord* ctx, PixelSpanInfo* info);  // the number of components
int __glInitPacker(ContextRecord* ctx, PixelSpanInfo* info);

void __glPickPixelSpanProcs(ContextRecord* ctx, PixelSpanInfo* info, PixelSpanRequest* request);
int __glIsPixelTransferTrivial(ContextRecord* ctx, PixelSpanInfo* info, int applyTransfer);
void __glComputeSpanPixelArray(ContextRecord* ctx, PixelSpanInfo* info);

// Whole images. The texture is not looked at.
void __glGenericPickCopyImage(ContextRecord* ctx, PixelSpanInfo* info, int applyTransfer);
void __glGenericPickGetTexture(ContextRecord* ctx, TextureObject* texture, PixelSpanInfo* info, int applyTransfer);
void __glGenericPickStoreTexture(ContextRecord* ctx, TextureObject* texture, PixelSpanInfo* info, int applyTransfer);
void __glGenericPickReadImage(ContextRecord* ctx, TextureObject* texture, PixelSpanInfo* info);
void __glInitReadImageSrcInfo(ContextRecord* ctx, PixelSpanInfo* info, GLenum internalFormat, int x, int y, int width,
                              int height);
// The application's side of an image that a query answers with.
void __glInitImagePack(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, GLenum format, GLenum type,
                       void* data);
int __glClipReadPixels(ContextRecord* ctx, PixelSpanInfo* info);  // 0: nothing is left
}
