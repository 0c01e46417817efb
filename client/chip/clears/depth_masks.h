// Fast-clear flags of a depth buffer (its mask memory): they say for every block of pixels whether it still holds only
// the clear value. Such blocks must be expanded before anything but the 3D engine reads the buffer.
#pragma once

#include "client/context/chip/chip_drawable.h"
#include "client/context/entry/draw_buf.h"

constexpr std::uint32_t maskRow = 16;  // pixel rows in the mask's pitch, and pixels that a unit of each pipe covers

// Pixels whose flags are adjacent: one unit in every pipe.
struct MaskGrid {
  std::uint32_t width, height;
};
MaskGrid maskGrid(const ChipDrawable& chip);

// Does the bound depth buffer use fast-clear flags?
bool hasDepthMask(const ContextRecord* ctx);

extern "C" {
void __TavikComputePellixPitchAndHeightOverrides(std::uint32_t tileConfig, std::uint32_t* pitch, std::uint32_t* height);
void __TavikFlushZStencilBuffer(ContextRecord* ctx, int x, int y, int width, int height);
void __TavikInitializeZMaskRAM(GLDrawable* drawable, DrawBuf* buffer);
void __TavikDisableZHierarchy(ContextRecord* ctx);
}
