// The software rasteriser.
#pragma once

#include "client/context/swrast/il_machine.h"
#include "client/context/swrast/line_record.h"
#include "client/context/swrast/span_record.h"

struct SoftRasterState {
  ILMachines il;
  SpanRecord span;
  LineRecord line;
};
