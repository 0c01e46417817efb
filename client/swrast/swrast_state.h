// The software rasteriser.
#pragma once

#include "client/swrast/il_machine.h"

struct SoftRasterState {
  ILMachines il;
};
