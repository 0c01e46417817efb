// Where the samples of a multisampled pixel lie.
#pragma once

#include "abi/ddx_parameter_block.h"
#include "client/chip/drawable.h"

// The display driver may ask for positions of its own. patternCount: samples of the drawable's configured pattern.
SamplePositionTable makeSamplePositions(const DDXParameterBlock& ddx, int patternCount);
