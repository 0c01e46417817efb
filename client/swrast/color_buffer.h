// Clears of colour buffers, as the picks of a record choose them.
#pragma once

#include "client/entry/buffer_record.h"

void pickColorClear(ContextRecord* ctx, ColorBufferRecord* record);

extern "C" {
void __glClearColorBuffers(ContextRecord* ctx, ColorBufferRecord* record);
void __glClearColorRect(ContextRecord* ctx, ColorBufferRecord* record, int x0, int y0, int x1, int y1);
void __glDoStore(ContextRecord* ctx, FragmentRecord* fragment);
void __glClearColorBufferHW(ContextRecord* ctx, ColorBufferRecord* record);
}
