// Positions of the samples in a multisampled pixel.
#pragma once

#include "abi/ddx_parameter_block.h"
#include "client/context/chip/chip_drawable.h"
#include "client/context/chip/shadow.h"

// The display driver may specify its own positions. patternCount: samples of the drawable's configured pattern.
SamplePositionTable makeSamplePositions(const DDXParameterBlock& ddx, int patternCount);

// Puts every sample in the middle of its pixel. `flags`: the chip context's.
void setSinglePositions(RegisterShadow& shadow, std::uint32_t flags);
