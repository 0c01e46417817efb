// The chip's codes of GL's primitives, and which of them it draws with an emulation.
#pragma once

#include "client/core/forward.h"

enum PrimitiveEmulation : int { EMULATION_NONE = 0, EMULATION_STIPPLE = 1, EMULATION_POINTS = 2 };

extern "C" {
extern const std::uint32_t __TavikTCLprimToHwTable[10];  // by GL mode
extern const std::uint32_t MinCountTable[10];            // fewer vertices draw nothing
extern const std::uint32_t FixCountTable[10];            // ANDed with the count
int __TavikTCLPrimEmulationMode(ContextRecord* ctx, std::uint32_t code);
}
