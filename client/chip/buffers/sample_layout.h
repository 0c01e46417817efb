// Software's access to buffers with several samples a pixel: the first sample's address, and its value for the others.
#pragma once

#include "client/context/entry/draw_buf.h"

extern "C" {
// Pixels of the drawable, from its upper left corner.
void* __TavikGetColorSample0Addr(GLDrawable* drawable, DrawBuf* buffer, int x, int y);
void* __TavikGetDepthSample0Addr(GLDrawable* drawable, DrawBuf* buffer, int x, int y);
void __TavikReplicateDepthSample16(GLDrawable* drawable, int x, int y, std::uint16_t* pixel);
void __TavikReplicateDepthSample32(GLDrawable* drawable, int x, int y, std::uint32_t* pixel);
void replicateStencilSample(GLDrawable* drawable, int x, int y, std::uint8_t* value);  // a byte of a word's
}
