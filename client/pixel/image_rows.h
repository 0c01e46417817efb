// Transfer an image row by row, or as a whole.
#pragma once

#include "client/context/pixel/pixel_span.h"

extern "C" {
void __glCopyImageWhole(ContextRecord* ctx, PixelSpanInfo* info);
void __glCopyImageWhole3D(ContextRecord* ctx, PixelSpanInfo* info);
void __glCopyImageOneProc(ContextRecord* ctx, PixelSpanInfo* info);
void __glCopyImageTwoProcs(ContextRecord* ctx, PixelSpanInfo* info);
void __glCopyImageManyProcs(ContextRecord* ctx, PixelSpanInfo* info);
void __glCopyImageConvolve(ContextRecord* ctx, PixelSpanInfo* info);
void __glCopyImageImages(ContextRecord* ctx, PixelSpanInfo* info, void (*copyImage)(ContextRecord*, PixelSpanInfo*));
}
