// The table of a screen's drawables. A drawable that contexts draw to or read from outlives its window and requests to
// destroy it: it is destroyed when the last context releases it.
#pragma once

#include "client/entry/screens/dri_util.h"

DRIUtilScreen* findScreen(_XDisplay* display, int screen);
void closeScreen(DRIUtilScreen* screen);  // after everything that uses it

// Keeps a drawable while the process lock is released.
class DrawableUse {
 public:
  explicit DrawableUse(DRIUtilDrawable* drawable);
  ~DrawableUse();
  DrawableUse(const DrawableUse&) = delete;
  DrawableUse& operator=(const DrawableUse&) = delete;
  operator DRIUtilDrawable*() const { return drawable_; }
  DRIUtilDrawable* operator->() const { return drawable_; }

 private:
  DRIUtilDrawable* drawable_;
};

// These ask the X server, so they are called without the process lock.
// Creates a drawable if the window has none, or only an unused one with the buffers of another visual. Null: that
// failed.
DrawableUse findOrMakeDrawable(DRIUtilScreen* screen, unsigned long id, unsigned long visualId, const GLModes& modes);
void destroyDrawablesOfGoneWindows(DRIUtilScreen* screen);

// These are called under the process lock.
DRIUtilDrawable* findDrawable(const DRIUtilScreen* screen, unsigned long id);
void destroyDrawable(DRIUtilDrawable* drawable);
void destroyReleasedDrawables(DRIUtilScreen* screen);  // after a context has released drawables
void destroyAllDrawables(DRIUtilScreen* screen);       // and the table
void forgetContext(DRIUtilScreen* screen, const DRIUtilContext* context);
void forgetPbuffers(DRIUtilScreen* screen);  // its display has been closed: the next one can use their ids again
