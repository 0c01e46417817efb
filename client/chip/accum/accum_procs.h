// Operations on an accumulation buffer: by the chip if the buffer is in its memory, and by the CPU. Both use the same
// layout of pixels.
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
}
