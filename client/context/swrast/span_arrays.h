// What software rasterisation keeps for each fragment of a span. No span is longer than the arrays: the code that makes
// spans splits them at `arrayLength`.
#pragma once

#include "client/core/forward.h"

struct SpanArrays {
  std::int32_t arrayLength;
  float (*colorArray)[4];
  float (*secondaryArray)[4];
  float (*drawColorArrays[4])[4];  // what each draw buffer receives
  std::uint32_t* depthArray;
  std::uint32_t* maskWords;  // bit 31 of word 0 is the first fragment; set: alive
};

// Makes room for spans of this length; 0 when there is no memory, and the arrays stay as they were.
int growSpanArrays(ContextRecord* ctx, int length);
void freeSpanArrays(ContextRecord* ctx);
