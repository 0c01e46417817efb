// Images that pixel transfer must process as a whole, even if only a part of them is visible.
#pragma once

#include "client/context/pixel/pixel_span.h"

// Is the image filtered, or are its pixels counted?
bool needsWholeImage(const ContextRecord* ctx, const PixelSpanInfo* info);

// glDrawPixels and glCopyPixels of such images.
void drawWholeImage(ContextRecord* ctx, int width, int height, GLenum format, GLenum type, const void* pixels,
                    int packed);
void copyWholeImage(ContextRecord* ctx, int x, int y, int width, int height);
