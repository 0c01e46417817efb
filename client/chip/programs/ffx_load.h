// Packets for the vertex engine that fixed-function programs of all kinds need.
#pragma once

#include "client/core/forward.h"

struct FfxCacheEntry;

// Registers of four floats, from the context's constant `index` on.
void ffxWriteConstants(ContextRecord* ctx, std::uint32_t index, const float* registers, std::uint32_t count);
// Makes it the engine's program, unless it is that already and still in the engine's memory.
void ffxUseProgram(ContextRecord* ctx, FfxCacheEntry* entry);
// The control words in the image.
void ffxWriteControl(ContextRecord* ctx);
