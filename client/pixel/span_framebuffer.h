// Span procedures that read and write the framebuffer. Those with suffix 2 have one pixel for each group.
#pragma once

#include "client/context/pixel/pixel_span.h"

#define SPAN_READ_PROCS(READ)  \
  READ(__glSpanReadRGBA)       \
  READ(__glSpanReadRGBA2)      \
  READ(__glSpanReadCI)         \
  READ(__glSpanReadCI2)        \
  READ(__glSpanReadDepth)      \
  READ(__glSpanReadDepth2)     \
  READ(__glSpanReadDepthUint)  \
  READ(__glSpanReadDepthUint2) \
  READ(__glSpanReadStencil)    \
  READ(__glSpanReadStencil2)

#define SPAN_RENDER_PROCS(RENDER)      \
  RENDER(__glSpanRenderRGBA)           \
  RENDER(__glSpanRenderRGBA2)          \
  RENDER(__glSpanRenderRGBubyte)       \
  RENDER(__glSpanRenderRGBubyte2)      \
  RENDER(__glSpanRenderRGBAubyte)      \
  RENDER(__glSpanRenderRGBAubyte2)     \
  RENDER(__glSpanRenderCI)             \
  RENDER(__glSpanRenderCI2)            \
  RENDER(__glSpanRenderCIuint)         \
  RENDER(__glSpanRenderCIuint2)        \
  RENDER(__glSpanRenderCIushort)       \
  RENDER(__glSpanRenderCIushort2)      \
  RENDER(__glSpanRenderCIubyte)        \
  RENDER(__glSpanRenderCIubyte2)       \
  RENDER(__glSpanRenderCIubyte3)       \
  RENDER(__glSpanRenderCIubyte4)       \
  RENDER(__glSpanRenderDepth)          \
  RENDER(__glSpanRenderDepth2)         \
  RENDER(__glSpanRenderDepthUint)      \
  RENDER(__glSpanRenderDepthUint2)     \
  RENDER(__glSpanRenderStencil)        \
  RENDER(__glSpanRenderStencil2)       \
  RENDER(__glSpanRenderStencilUshort)  \
  RENDER(__glSpanRenderStencilUshort2) \
  RENDER(__glSpanRenderStencilUbyte)   \
  RENDER(__glSpanRenderStencilUbyte2)  \
  RENDER(__glSpanRenderNOP)

extern "C" {
#define READ(name) void name(ContextRecord* ctx, PixelSpanInfo* info, void* out);
SPAN_READ_PROCS(READ)
#undef READ
#define RENDER(name) void name(ContextRecord* ctx, PixelSpanInfo* info, const void* in);
SPAN_RENDER_PROCS(RENDER)
#undef RENDER
}
