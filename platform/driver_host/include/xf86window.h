// Windows and regions as the server's layers see them.
#pragma once

#include "xf86screen.h"

// Boxes that do not touch each other, by y, then by x; those of one band share y1 and y2.
struct XRegion {
  int count;
  XBox* boxes;  // the region's own
};

struct XWindow {
  XServerScreen* screen;
  int x, y;  // of its inside, on the screen
  int depth;
  XWindow *parent, *firstChild, *nextSibling;
  XRegion clipList;    // what shows of it, without its children
  XRegion borderClip;  // with its border and children
};

extern "C" {
// A region that is all 0 is empty. Targets may be sources.
void xf86RegionUnion(XRegion* target, const XRegion* first, const XRegion* second);
void xf86RegionIntersect(XRegion* target, const XRegion* first, const XRegion* second);
void xf86RegionTranslate(XRegion* region, int x, int y);
void xf86RegionRelease(XRegion* region);

enum XWalk : int { X_WALK_STOP, X_WALK_CHILDREN };
int xf86TraverseTree(XWindow* top, int (*visit)(XWindow* window, void* data), void* data);
}
