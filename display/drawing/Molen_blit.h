#pragma once

#include "xf86.h"

extern "C" {
// Each has a variant for the overlay planes.
void MolenCPWriteBitmap(XScreen* screen, int x, int y, int w, int h, unsigned char* source, int pitch, int skipLeft,
                        int fg, int bg, int rop, unsigned planes);
void MolenCPWritePixmap(XScreen* screen, int x, int y, int w, int h, unsigned char* source, int pitch, int rop,
                        unsigned planes, int transparent, int bitsPerPixel, int depth);
void MolenCPReadPixmap(XScreen* screen, int x, int y, int w, int h, unsigned char* target, int pitch, int bitsPerPixel,
                       int depth);
void MolenCPWriteBitmapOverlay(XScreen* screen, int x, int y, int w, int h, unsigned char* source, int pitch,
                               int skipLeft, int fg, int bg, int rop, unsigned planes);
void MolenCPWritePixmapOverlay(XScreen* screen, int x, int y, int w, int h, unsigned char* source, int pitch, int rop,
                               unsigned planes, int transparent, int bitsPerPixel, int depth);
void MolenCPReadPixmapOverlay(XScreen* screen, int x, int y, int w, int h, unsigned char* target, int pitch,
                              int bitsPerPixel, int depth);
}
