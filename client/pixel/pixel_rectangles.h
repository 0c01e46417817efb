// glDrawPixels, glReadPixels and glCopyPixels in software: fill in the transfer's record, clip it to the window, and
// process it row by row.
#pragma once

#include "client/context/pixel/pixel_span.h"

// Do drawn pixels replace the old ones, unless the alpha test discards them?
bool storesPixelsAsTheyAre(const ContextRecord* ctx);

// Draws float colours at the raster position, without applying pixel transfer again.
void drawTransferred(ContextRecord* ctx, int width, int height, const void* colors);
// Reads from the window to the driver's memory, without pixel transfer.
void readUntransferred(ContextRecord* ctx, PixelSpanInfo* info);

extern "C" {
void __glInitDrawPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, GLenum format, GLenum type,
                            const void* pixels);
void __glInitCopyPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int x, int y, int width, int height,
                            GLenum format);
void __glInitReadPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int x, int y, int width, int height, GLenum format,
                            GLenum type, void* pixels);

// 0: nothing is left to draw.
int __glClipDrawPixels(ContextRecord* ctx, PixelSpanInfo* info);
int __glClipCopyPixels(ContextRecord* ctx, PixelSpanInfo* info);

void __glSlowPickDrawPixels(ContextRecord* ctx, int width, int height, GLenum format, GLenum type, const void* pixels,
                            int packed);
void __glGenericPickDrawPixels(ContextRecord* ctx, PixelSpanInfo* info);
void __glGenericPickReadPixels(ContextRecord* ctx, PixelSpanInfo* info);
void __glCopyPixelsPrepare(ContextRecord* ctx, PixelSpanInfo* info);

int __glCheckDrawPixelArgs(ContextRecord* ctx, int width, int height, GLenum format, GLenum type);
int __glCheckReadPixelArgs(ContextRecord* ctx, int width, int height, GLenum format, GLenum type);
}
