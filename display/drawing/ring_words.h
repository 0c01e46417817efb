// What clients write to the ring for clip rectangles and cache flushes, by generation of the chip.
#pragma once

#include "abi/ring.h"
#include "display/dolm/chip_registers.h"

inline constexpr RingChipWords olderRingWords = {.clipControlHeader = 0x09BC,
                                                 .clipControlOn = 0x10000000,
                                                 .clipControlSecond = 0x70000000,
                                                 .clipControlThird = 0x76000000,
                                                 .clipControlOff = 0,
                                                 .clipRectangleHeader = 0x0736,
                                                 .coordinateMask = 0x7FF,
                                                 .coordinateShift = 16,
                                                 .cornerOffset = 0,
                                                 .reserved = {1, 3},
                                                 .destinationCacheHeader = regOldColourCache / 4};
inline constexpr RingChipWords newerRingWords = {.clipControlHeader = REG_CLIP_RULE / 4,
                                                 .clipControlOn = 0xFFFE,
                                                 .clipControlSecond = 0xFFFE,
                                                 .clipControlThird = 2,
                                                 .clipControlOff = 0xFFFF,
                                                 .clipRectangleHeader = REG_CLIP_RECTANGLES / 4,
                                                 .coordinateMask = 0x1FFF,
                                                 .coordinateShift = 13,
                                                 .cornerOffset = 0x00B405A0,
                                                 .reserved = {4, 4},
                                                 .destinationCacheHeader = REG_COLOR_CACHE / 4};
