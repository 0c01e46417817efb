// Software access to multisampled buffers: the address of a pixel's first sample, and copies of its value to the
// others.
#pragma once

#include "client/context/entry/draw_buf.h"

extern "C" {
// Pixel coordinates in the drawable, from its upper left corner.
void* __TavikGetColorSample0Addr(GLDrawable* drawable, DrawBuf* buffer, int x, int y);
void* __TavikGetDepthSample0Addr(GLDrawable* drawable, DrawBuf* buffer, int x, int y);
void __TavikReplicateDepthSample16(GLDrawable* drawable, int x, int y, std::uint16_t* pixel);
void __TavikReplicateDepthSample32(GLDrawable* drawable, int x, int y, std::uint32_t* pixel);
void replicateStencilSample(GLDrawable* drawable, int x, int y, std::uint8_t* value);  // the stencil byte of a dword
}
