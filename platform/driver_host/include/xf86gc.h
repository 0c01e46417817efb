// Drawing: a graphics context has a table of operations, and one of functions that keep it up to date.
#pragma once

#include "xf86window.h"

struct XPixmap {
  void* data;
  int pitch, depth, bitsPerPixel;
};
// Either a window or a pixmap.
struct XDrawable {
  XWindow* window;
  XPixmap* pixmap;
};
struct XArc;
struct XCharInfo;

struct XGCFuncs {
  void (*ValidateGC)(XGC* gc, unsigned long changes, XDrawable* drawable);
  void (*ChangeGC)(XGC* gc, unsigned long mask);
  void (*CopyGC)(XGC* source, unsigned long mask, XGC* target);
  void (*DestroyGC)(XGC* gc);
  void (*ChangeClip)(XGC* gc, int type, void* value, int count);
  void (*DestroyClip)(XGC* gc);
  void (*CopyClip)(XGC* target, XGC* source);
};
struct XGCOps {
  void (*FillSpans)(XDrawable*, XGC*, int count, XPoint* points, int* widths, int sorted);
  void (*SetSpans)(XDrawable*, XGC*, char* source, XPoint* points, int* widths, int count, int sorted);
  void (*PutImage)(XDrawable*, XGC*, int depth, int x, int y, int w, int h, int leftPad, int format, char* bits);
  XRegion* (*CopyArea)(XDrawable* from, XDrawable* to, XGC*, int sx, int sy, int w, int h, int dx, int dy);
  XRegion* (*CopyPlane)(XDrawable* from, XDrawable* to, XGC*, int sx, int sy, int w, int h, int dx, int dy,
                        unsigned long plane);
  void (*PolyPoint)(XDrawable*, XGC*, int mode, int count, XPoint* points);
  void (*Polylines)(XDrawable*, XGC*, int mode, int count, XPoint* points);
  void (*PolySegment)(XDrawable*, XGC*, int count, XBox* segments);
  void (*PolyRectangle)(XDrawable*, XGC*, int count, XBox* rectangles);
  void (*PolyArc)(XDrawable*, XGC*, int count, XArc* arcs);
  void (*FillPolygon)(XDrawable*, XGC*, int shape, int mode, int count, XPoint* points);
  void (*PolyFillRect)(XDrawable*, XGC*, int count, XBox* rectangles);
  void (*PolyFillArc)(XDrawable*, XGC*, int count, XArc* arcs);
  int (*PolyText8)(XDrawable*, XGC*, int x, int y, int count, char* text);
  int (*PolyText16)(XDrawable*, XGC*, int x, int y, int count, std::uint16_t* text);
  void (*ImageText8)(XDrawable*, XGC*, int x, int y, int count, char* text);
  void (*ImageText16)(XDrawable*, XGC*, int x, int y, int count, std::uint16_t* text);
  void (*ImageGlyphBlt)(XDrawable*, XGC*, int x, int y, unsigned count, XCharInfo** glyphs, void* base);
  void (*PolyGlyphBlt)(XDrawable*, XGC*, int x, int y, unsigned count, XCharInfo** glyphs, void* base);
  void (*PushPixels)(XGC*, XPixmap* bitmap, XDrawable*, int w, int h, int x, int y);
};

struct XGC {
  XServerScreen* screen;
  int depth;
  const XGCFuncs* funcs;
  const XGCOps* ops;
  std::uint32_t serial;  // of the drawable that it was validated for; highest bit: changed since
  int includeInferiors;
  XRegion* clientClip;  // null: none
  XPoint clipOrigin;
  XRegion* compositeClip;
  int ownsCompositeClip;
  void* privates[4];
};

extern "C" {
int xf86AllocateGCPrivate();
void miComputeCompositeClip(XGC* gc, XWindow* window);
// Procedures of the acceleration layer.
void XAAPaintWindow(XWindow* window, XRegion* region, int what);
void XAACopyWindow(XWindow* window, XPoint oldOrigin, XRegion* source);
}
