// The server's cursor layer. A driver with a hardware cursor registers a record of procedures.
#pragma once

#include "xf86screen.h"

struct XCursor {
  int width, height;
  const std::uint32_t* argb;  // null: it has two colours
};

struct XCursorLayer {
  int MaxWidth, MaxHeight;
  int Flags;  // format of two-coloured images
  void (*SetCursorColors)(XScreen* screen, int background, int foreground);
  void (*SetCursorPosition)(XScreen* screen, int x, int y);  // relative to the visible part
  void (*LoadCursorImage)(XScreen* screen, unsigned char* bits);
  void (*HideCursor)(XScreen* screen);
  void (*ShowCursor)(XScreen* screen);
  int (*UseHWCursor)(XServerScreen* screen, XCursor* cursor);
  int (*UseHWCursorARGB)(XServerScreen* screen, XCursor* cursor);
  void (*LoadCursorARGB)(XScreen* screen, XCursor* cursor);
};

extern "C" {
XCursorLayer* xf86CreateCursorInfoRec();
int xf86InitCursor(XServerScreen* screen, XCursorLayer* record);
}
