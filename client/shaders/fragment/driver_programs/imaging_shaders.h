// Chip-specific part of imaging shaders, and pixel transfers with them. Each pass draws a rectangle that is textured
// with the image. All passes but the last draw to a surface that the next one reads.
#pragma once

#include "client/context/pixel/imaging_shader.h"
#include "client/context/shaders/compiled.h"

struct BlitRequest;

// Destination of an image, and its texture coordinates at the corners, 0 to 1. columnStep and rowStep are the distances
// of neighbouring texels; rowStep leads to the row above in GL's sense, however the rows are stored.
struct ImagingRectangle {
  float x0, y0, x1, y1, z;
  float s0, t0, s1, t1;
  float columnStep, rowStep;
};

struct ImagingBackEnd {
  CompiledPixelShader shader;
  FSScanState scan;
  FSTranslateState work;
  std::uint32_t vertexOutput[3];  // vertex format: colours, texture coordinates, and the latter again for Quisk
  ImagingRectangle rectangle;     // of the first pass: the rectangle for those that follow
};

enum ImagingFlags : std::uint32_t {
  IMAGING_SCISSOR = 0x1,         // applies the context's scissor test
  IMAGING_PLAIN_OUTPUT = 0x8,    // no tests, blending or fog
  IMAGING_TO_WINDOW = 0x10000,   // draws to the context's buffers, at the window's position at that time
  IMAGING_FIRST_PASS = 0x20000,  // starts a shader that has several passes
};

ImagingShaderRecord* currentImagingShader(const ContextRecord* ctx);

extern "C" {
int __TavikImaging_IsMultiPassShader(ContextRecord* ctx);
int __TavikImaging_NeedCopyPixelImmediateSurface(ContextRecord* ctx, int copyNeeded);
void __TavikImaging_MarkShaderDirty(ContextRecord* ctx);

// Copies the request's source to its destination through the current shader. 0: nothing to draw, or out of memory. The
// next submission restores the context's state.
int __TavikImaging_HWBltFunc(ContextRecord* ctx, std::uint32_t flags, BlitRequest* request);

// The same in three steps: set up the state, draw the rectangle, run the remaining passes. After the first step, the
// caller emits the address of the image's texture; in the end, it must select and load the context's pixel shader
// again. Without a request, the destination is the context's drawable. Images that are drawn in parts need a shader
// with a single pass.
struct ImagingPicture {
  GLenum format, type;
  std::int32_t width, height;
  std::uint32_t pitchPixels;
};
int __TavikImaging_SetupState(ContextRecord* ctx, const BlitRequest* request, std::uint32_t flags,
                              const ImagingPicture* picture);
void __TavikImaging_DrawTexRect(ContextRecord* ctx, std::uint32_t flags, const ImagingRectangle* rectangle);
void __TavikImaging_ProcessMultiPassShaders(ContextRecord* ctx, std::uint32_t flags, const BlitRequest* request);
}
