// Packets for the vertex engine that fixed-function programs of all kinds need.
#pragma once

#include "client/core/forward.h"

// Registers of four floats, from the context's constant `index` on.
void ffxWriteConstants(ContextRecord* ctx, std::uint32_t index, const float* registers, std::uint32_t count);
// The control words in the image.
void ffxWriteControl(ContextRecord* ctx);
