// The server's acceleration layer: it draws through the hooks of a driver's record. A hook that is null is not used.
#pragma once

#include "xf86screen.h"

enum XAccelFlags : int { X_PIXMAP_CACHE = 1, X_OFFSCREEN_PIXMAPS = 4, X_LINEAR_FRAME_BUFFER = 8 };
enum : int { X_OMIT_LAST = 1 };  // a flag of lines

struct XAccel {
  int Flags;       // XAccelFlags
  int NeedToSync;  // the engine may be busy: drivers set it when they draw without the layer
  void (*Sync)(XScreen* screen);
  void (*RestoreAccelState)(XScreen* screen);  // another screen has used the engine

  int SolidFillFlags, FillSolidRectsFlags, ScreenToScreenCopyFlags, Mono8x8PatternFillFlags, SolidLineFlags;
  int DashedLineFlags, DashPatternMaxLength;

  void (*SetupForSolidFill)(XScreen*, int colour, int rop, unsigned planes);
  void (*SubsequentSolidFillRect)(XScreen*, int x, int y, int w, int h);
  // Null: the server's own routine fills them.
  void (*FillSolidRects)(XScreen*, int colour, int rop, unsigned planes, int count, const XBox* boxes);
  void (*SetupForScreenToScreenCopy)(XScreen*, int xdir, int ydir, int rop, unsigned planes, int transparent);
  void (*SubsequentScreenToScreenCopy)(XScreen*, int x1, int y1, int x2, int y2, int w, int h);
  void (*SetupForMono8x8PatternFill)(XScreen*, int patternX, int patternY, int fg, int bg, int rop, unsigned planes);
  void (*SubsequentMono8x8PatternFillRect)(XScreen*, int originX, int originY, int x, int y, int w, int h);
  void (*SetupForDashedLine)(XScreen*, int fg, int bg, int rop, unsigned planes, int length, unsigned char* pattern);
  void (*SubsequentDashedTwoPointLine)(XScreen*, int x1, int y1, int x2, int y2, int flags, int phase);
  void (*SetupForSolidLine)(XScreen*, int colour, int rop, unsigned planes);
  void (*SubsequentSolidTwoPointLine)(XScreen*, int x1, int y1, int x2, int y2, int flags);
  void (*SubsequentSolidHorVertLine)(XScreen*, int x, int y, int length, int direction);  // 0: horizontal
};

// Lines one pixel wide. A bit of the bias selects, for its octant, the pixel in case of a tie.
enum XOctant : int { X_Y_MAJOR = 1, X_Y_DECREASING = 2, X_X_DECREASING = 4 };
struct XLine {
  int x1, y1, x2, y2;
};

extern "C" {
XAccel* XAACreateInfoRec();
int XAAInit(XServerScreen* screen, XAccel* record);

void miSetZeroLineBias(XServerScreen* screen, unsigned bias);
unsigned miGetZeroLineBias(XServerScreen* screen);  // 0: none was set
// Moves the ends to the first and last pixel of the line inside the box, edges included. -1: there is none.
int miClipZeroLine(const XBox* box, XLine* line, int octant, unsigned bias, int* startClipped, int* endClipped);
}
