// What software rasterisation keeps for each fragment of a span. No span is longer than the arrays: whoever makes spans
// splits them at `length`.
#pragma once

#include "client/core/forward.h"

struct SpanArrays {
  int length;
  float (*color)[4];         // the shaded colour
  float (*secondary)[4];     // and secondary colour
  float (*drawColor[4])[4];  // what each draw buffer receives
  std::uint32_t* depth;      // written by fragment programs
  std::uint32_t* mask;       // one bit for each fragment that lives, the first one on top
};

// Makes room for spans of this length; 0 when there is no memory, and the arrays stay as they were.
int growSpanArrays(ContextRecord* ctx, int length);
void freeSpanArrays(ContextRecord* ctx);
