// The chip's half of an imaging shader, and transfers through it: each pass draws one rectangle, with the picture as
// its texture. A pass that is not the last draws into a surface that the next one reads.
#pragma once

#include "client/context/pixel/imaging_shader.h"
#include "client/context/shaders/compiled.h"

struct BlitRequest;

// Where a picture goes, and which of its texels do: s0 to t1 belong to the corners, in shares of the whole texture.
// GL's rows run upwards, whichever way they lie in memory: rowStep leads from one to the next.
struct ImagingRectangle {
  float x0, y0, x1, y1, z;
  float s0, t0, s1, t1;
  float columnStep, rowStep;
};

struct ImagingBackEnd {
  CompiledPixelShader shader;
  FSScanState scan;
  FSTranslateState work;
  std::uint32_t vertexOutput[3];  // what the rectangles' vertices carry: colours, coordinates, and the latter again
  ImagingRectangle rectangle;     // of a first pass: for those that follow, and where the last one draws
};

enum ImagingFlags : std::uint32_t {
  IMAGING_SCISSOR = 0x1,         // the context's holds
  IMAGING_PLAIN_OUTPUT = 0x8,    // no tests, blending or fog
  IMAGING_TO_WINDOW = 0x10000,   // into the context's buffers, wherever the window is by then
  IMAGING_FIRST_PASS = 0x20000,  // a shader of several passes begins with the first
};

ImagingShaderRecord* currentImagingShader(const ContextRecord* ctx);

extern "C" {
int __TavikImaging_IsMultiPassShader(ContextRecord* ctx);
int __TavikImaging_NeedCopyPixelImmediateSurface(ContextRecord* ctx, int copyNeeded);
void __TavikImaging_MarkShaderDirty(ContextRecord* ctx);

// Copies the request's source to its destination through the current shader. 0: nothing to draw, or no memory. The
// context's state is on the chip again after the next submission.
int __TavikImaging_HWBltFunc(ContextRecord* ctx, std::uint32_t flags, BlitRequest* request);

// The same in three steps: set the state, draw the rectangle, run the passes that are left. Without a request the
// destination is the context's own drawable, and the caller fills in the rectangle between the first two steps. At the
// end the caller has the context's pixel shader chosen and loaded again. Pictures in parts work only with shaders of
// one pass.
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
