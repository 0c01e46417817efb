// Windows and regions as the server's layers see them.
#pragma once

#include "xf86screen.h"

// Disjoint boxes, sorted by y, then by x. The boxes of a band share y1 and y2.
struct XRegion {
  int count;
  XBox* boxes;  // the region's own
  int broken;   // empty, has to be computed again
};

// State of a window during a change of the window tree, from its marking until its exposures are sent.
struct XValidation {
  XPoint oldCorner;
  XRegion* oldVisibleBorder;  // may be null
  int resized;
  XRegion exposed, borderExposed;
};
enum XBackground : int { X_BACKGROUND_NONE, X_PARENT_RELATIVE, X_BACKGROUND_PIXEL, X_BACKGROUND_PIXMAP };

struct XWindow {
  XServerScreen* screen;
  int x, y;  // of the area inside the border, on the screen
  int depth;
  XWindow *parent, *firstChild, *nextSibling;
  XRegion clipList;    // visible part, without children
  XRegion borderClip;  // visible part, with border and children
  XWindow *lastChild, *previousSibling;
  std::uint32_t id;
  int width, height, borderWidth;
  XRegion winSize, borderSize;  // without and with the border, clipped to the parents
  XRegion* boundingShape;       // null: a rectangle
  int originX, originY;         // relative to the parent, without the border
  int bitGravity, winGravity;   // 0: forget, unmap
  int mapped, viewable;
  std::uint32_t serial;  // changes with the clip lists
  int background;        // XBackground
  std::uint32_t backgroundPixel, borderPixel;
  int borderIsPixel, wantsExposures;
  XValidation* validation;  // null: not marked; or xBeingUnmapped
  void* privates[4];        // of the server's layers
};
inline XValidation* const xBeingUnmapped = reinterpret_cast<XValidation*>(1);
enum XValidateKind : int { X_VT_OTHER, X_VT_STACK, X_VT_MOVE, X_VT_UNMAP, X_VT_MAP, X_VT_BROKEN };

extern "C" {
// A region that is all 0 is empty. Targets may be sources.
void xf86RegionUnion(XRegion* target, const XRegion* first, const XRegion* second);
void xf86RegionIntersect(XRegion* target, const XRegion* first, const XRegion* second);
void xf86RegionSubtract(XRegion* target, const XRegion* from, const XRegion* what);
void xf86RegionTranslate(XRegion* region, int x, int y);
void xf86RegionRelease(XRegion* region);

enum XWalk : int { X_WALK_STOP, X_WALK_CHILDREN };
int xf86TraverseTree(XWindow* top, int (*visit)(XWindow* window, void* data), void* data);

int xf86AllocateWindowPrivate();  // index into every window's `privates`; negative: none left
std::uint32_t xf86NextSerial();
void xf86SetWindowSizes(XWindow* window);                         // winSize and borderSize
XWindow* xf86MoveInStack(XWindow* window, XWindow* nextSibling);  // returns the first one to validate
void xf86ResizeChildren(XWindow* window, int dx, int dy, int dw, int dh);
void xf86UnmapWindow(XWindow* window, int fromConfigure);
// The new position of something with this gravity when its window is moved and resized.
XPoint xf86GravityTranslate(XPoint place, XPoint old, int dw, int dh, int gravity);
void xf86WindowsRestructured(XServerScreen* screen);
void xf86SendExposures(XWindow* window, const XRegion* region);  // in screen coordinates
void xf86RegisterRootProperty(XServerScreen* screen, const char* name, int count, std::uint32_t* words);  // keeps them
}
