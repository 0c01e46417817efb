// The software rasteriser.
#pragma once

#include "client/swrast/il_machine.h"
#include "client/swrast/line_record.h"
#include "client/swrast/span_record.h"

struct SoftRasterState {
  ILMachines il;
  SpanRecord span;
  LineRecord line;
};
