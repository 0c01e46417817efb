// The CPU's address of a pixel in tiled memory.
#pragma once

#include "client/context/entry/draw_buf.h"

extern "C" {
// `tileFlags`: TileFlags. Null: the chip has no such combination.
std::uint8_t* __TavikComputeTiledAddr(std::uint8_t* base, std::uint32_t bytesPerPixel, std::uint32_t pitchPixels,
                                      std::uint32_t tileFlags, std::uint32_t x, std::uint32_t y);
// For a buffer that is laid out by its MemoryMappingParams.
std::uint8_t* __FerronFBMemoryMappingAddr(GLDrawable* drawable, DrawBuf* buffer, int x, int y);
std::uint32_t __FerronMapAddressBit(std::uint32_t selector, std::uint32_t x, std::uint32_t y, std::uint32_t bankBits);
// `x` and `y` are window coordinates.
void* __TavikFBAddressMacrotiled(ContextRecord* ctx, DrawBuf* buffer, int x, int y);
}
