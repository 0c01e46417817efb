// The chip's copies of what transfers look up: the colour tables, and one block with all ten pixel maps.
#pragma once

#include "client/context/entry/vmm_surface.h"

struct ColorTableRecord;

struct ChipCopy {
  VmmSurfaceRecord memory;
  bool allocated;
  std::int32_t capacity;  // entries; of one map in the block
};

extern "C" {
void __TavikUpdatePixelState(ContextRecord* ctx);
void __TavikUpdateColorTables(ContextRecord* ctx);
void __TavikColorTableDestroy(ContextRecord* ctx, ColorTableRecord* table);
void __TavikPixelMapAllocate(ContextRecord* ctx);
void __TavikPixelMapDestroy(ContextRecord* ctx);
void __TavikUpdatePixelMap(ContextRecord* ctx);
}
