// Clears of colour buffers, as the picks of a record choose them.
#pragma once

#include "client/context/entry/buffer_record.h"

void pickColorClear(ContextRecord* ctx, ColorBufferRecord* record);

// Writes the fragment's colours into the buffer that is drawn to, or into both. Stores are repeated nowhere else.
void storeInDrawBuffers(ContextRecord* ctx, FragmentRecord* fragment);

extern "C" {
void __glClearColorBuffers(ContextRecord* ctx, ColorBufferRecord* record);
void __glClearColorRect(ContextRecord* ctx, ColorBufferRecord* record, int x0, int y0, int x1, int y1);
void __glDoStore(ContextRecord* ctx, FragmentRecord* fragment);
// A row of the accumulation buffer into the colour buffers.
void __glReturnSpan(ContextRecord* ctx, ColorBufferRecord* record, int x, int y, const std::int16_t (*accum)[4],
                    float value, int count);
void __glClearColorBufferHW(ContextRecord* ctx, ColorBufferRecord* record);
}
