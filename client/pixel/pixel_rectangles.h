// glDrawPixels, glReadPixels and glCopyPixels in software: the record of each is filled, cut to what the window shows,
// and taken through its procedures row by row.
#pragma once

#include "client/context/pixel/pixel_span.h"

// Does a pixel that is drawn replace what is there, unless the alpha test refuses it?
bool storesPixelsAsTheyAre(const ContextRecord* ctx);

// Colours as floats, which have been through pixel transfer, from the raster position on.
void drawTransferred(ContextRecord* ctx, int width, int height, const void* colors);
// From the window into the driver's memory, without pixel transfer.
void readUntransferred(ContextRecord* ctx, PixelSpanInfo* info);

extern "C" {
void __glInitDrawPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int width, int height, GLenum format, GLenum type,
                            const void* pixels);
void __glInitCopyPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int x, int y, int width, int height,
                            GLenum format);
void __glInitReadPixelsInfo(ContextRecord* ctx, PixelSpanInfo* info, int x, int y, int width, int height, GLenum format,
                            GLenum type, void* pixels);

// 0: nothing is left.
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
