// What can be done to an accumulation buffer, on two roads: by the chip, where the buffer lies in its memory, and by
// the processor. Both lay its pixels out the same way.
#pragma once

#include "client/context/entry/buffer_record.h"

extern "C" {
#define ACCUM_PROCS(prefix)                                                            \
  int prefix##Pick(ContextRecord* ctx, AccumBufferRecord* record);                     \
  void prefix##Clear(ContextRecord* ctx, AccumBufferRecord* record);                   \
  void prefix##Accumulate(ContextRecord* ctx, AccumBufferRecord* record, float value); \
  void prefix##Load(ContextRecord* ctx, AccumBufferRecord* record, float value);       \
  void prefix##Ret(ContextRecord* ctx, AccumBufferRecord* record, float value);        \
  void prefix##Mult(ContextRecord* ctx, AccumBufferRecord* record, float value);       \
  void prefix##Add(ContextRecord* ctx, AccumBufferRecord* record, float value);
ACCUM_PROCS(__TavikAccum)
ACCUM_PROCS(__glZOXAccum)
#undef ACCUM_PROCS
int __glZOX_accum_is_SSE_enabled();
}
