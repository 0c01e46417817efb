// The TV encoder executes a small program for lines and frames, which is generated from the standard's timing.
#pragma once

#include "display/displays/tv_state.h"

struct TvCodeList {
  std::int64_t count;
  std::int64_t codes[100];
};
struct TvCode {
  TvCodeList horizontal, vertical;
};
extern "C" {
extern TvCode ct_box;
int CalcTime(const TvTiming* timing);  // fills ct_box; negative: impossible timing
void Write_FIFO_Values(struct XScreen* screen);
}
