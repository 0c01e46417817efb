// Packets for the vertex engine that all kinds of fixed-function programs need.
#pragma once

#include "client/core/forward.h"

struct FfxCacheEntry;

// Loads vectors of four floats into the engine's constants, starting at the context's constant `index`.
void ffxWriteConstants(ContextRecord* ctx, std::uint32_t index, const float* registers, std::uint32_t count);
// Makes it the engine's program. It is loaded unless it is still in the engine's memory.
void ffxUseProgram(ContextRecord* ctx, FfxCacheEntry* entry);
// Emits the control registers from the shadow.
void ffxWriteControl(ContextRecord* ctx);
