// The software rasteriser.
#pragma once

#include "client/swrast/il_machine.h"
#include "client/swrast/span_arrays.h"

struct SoftRasterState {
  ILMachines il;
  SpanArrays spans;
};
