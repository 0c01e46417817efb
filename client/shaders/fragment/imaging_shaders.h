// The chip's half of an imaging shader.
#pragma once

#include "client/pixel/imaging_shader.h"
#include "client/shaders/fragment/compiled.h"

// A pass as it was drawn first, for those after it.
struct ImagingRectangle {
  float x0, y0, x1, y1;  // destination
  float sourceX0, sourceY0, sourceX1, sourceY1;
  float s0, t0, s1, t1;                                 // texture coordinates of the source's corners
  float stepX, stepY, ds, dt;                           // for a pixel of the destination
  std::uint32_t keepsTop : 1 = 0, keepsBottom : 1 = 0;  // no rows are lost to the kernel there
};

struct ImagingBackEnd {
  CompiledPixelShader shader;
  FSScanState scan;
  FSTranslateState work;
  std::uint32_t vertexOutput[3];  // what the rectangles' vertices carry: colours, coordinates, and the latter again
  ImagingRectangle rectangle;
};

ImagingShaderRecord* currentImagingShader(const ContextRecord* ctx);

extern "C" {
int __TavikImaging_IsMultiPassShader(ContextRecord* ctx);
int __TavikImaging_NeedCopyPixelImmediateSurface(ContextRecord* ctx, int copyNeeded);
void __TavikImaging_MarkShaderDirty(ContextRecord* ctx);
std::uint32_t __TavikImaging_DrawTexRectDWords(ContextRecord* ctx);
}
