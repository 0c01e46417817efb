// Clears of colour buffers, and stores to them.
#pragma once

#include "client/context/entry/buffer_record.h"

void pickColorClear(ContextRecord* ctx, ColorBufferRecord* record);

// Stores the fragment in each of the buffers that glDrawBuffer has selected. Only this routine repeats stores.
void storeInDrawBuffers(ContextRecord* ctx, FragmentRecord* fragment);

extern "C" {
void __glClearColorBuffers(ContextRecord* ctx, ColorBufferRecord* record);
void __glClearColorRect(ContextRecord* ctx, ColorBufferRecord* record, int x0, int y0, int x1, int y1);
void __glDoStore(ContextRecord* ctx, FragmentRecord* fragment);
// Writes a row of the accumulation buffer to the colour buffers.
void __glReturnSpan(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, const std::int16_t (*accum)[4],
                    float value, int count);
void __glClearColorBufferHW(ContextRecord* ctx, ColorBufferRecord* record);
}
