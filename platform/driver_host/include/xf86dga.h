// Direct access to the frame buffer: a client takes the screen over, with the driver's modes and its 2D engine.
#pragma once

#include "xf86screen.h"

enum XDgaFlags : int {
  X_DGA_CONCURRENT = 0x01,  // the CPU may write while the engine draws
  X_DGA_FILL = 0x02,
  X_DGA_BLIT = 0x04,
  X_DGA_BLIT_TRANSPARENT = 0x08,
  X_DGA_PIXMAP = 0x10,
  X_DGA_INTERLACED = 0x10000,
  X_DGA_DOUBLE_SCAN = 0x20000,
};
struct XDgaMode {
  XMode* mode;
  int flags;  // XDgaFlags
  int byteOrder, depth, bitsPerPixel;
  std::uint32_t redMask, greenMask, blueMask;
  int visualClass;
  int viewportWidth, viewportHeight, xViewportStep, yViewportStep, viewportFlags, maxViewportX, maxViewportY;
  unsigned long offset, address;
  int bytesPerScanline, imageWidth, imageHeight, pixmapWidth, pixmapHeight;
};
struct XDgaFunctions {
  int (*OpenFramebuffer)(XScreen*, char** name, unsigned long* address, int* size, int* offset, int* flags);
  void (*CloseFramebuffer)(XScreen*);
  int (*SetMode)(XScreen*, XDgaMode* mode);  // null: back to the desktop
  void (*SetViewport)(XScreen*, int x, int y, int flags);
  int (*GetViewport)(XScreen*);
  void (*Sync)(XScreen*);
  void (*FillRect)(XScreen*, int x, int y, int w, int h, unsigned long colour);
  void (*BlitRect)(XScreen*, int sx, int sy, int w, int h, int dx, int dy);
  void (*BlitTransRect)(XScreen*, int sx, int sy, int w, int h, int dx, int dy, unsigned long transparent);
};

extern "C" int DGAInit(XServerScreen* screen, XDgaFunctions* functions, XDgaMode* modes, int count);
