// The mask memory beside a depth buffer: for every block of pixels it says whether the block holds the clear value and
// nothing else yet. Before anything but the 3D engine looks at the buffer, such blocks have to be made real.
#pragma once

#include "client/context/chip/chip_drawable.h"
#include "client/context/entry/draw_buf.h"

constexpr std::uint32_t maskRow =
    16;  // pixel rows that take the mask's pitch, and pixels that a unit of each pipe marks

// Pixels whose marks lie together, one unit in every pipe.
struct MaskGrid {
  std::uint32_t width, height;
};
MaskGrid maskGrid(const ChipDrawable& chip);

// Are marks of the bound depth buffer in force?
bool hasDepthMask(const ContextRecord* ctx);

extern "C" {
void __TavikComputePellixPitchAndHeightOverrides(std::uint32_t tileConfig, std::uint32_t* pitch, std::uint32_t* height);
void __TavikFlushZStencilBuffer(ContextRecord* ctx, int x, int y, int width, int height);
void __TavikInitializeZMaskRAM(GLDrawable* drawable, DrawBuf* buffer);
void __TavikDisableZHierarchy(ContextRecord* ctx);
}
