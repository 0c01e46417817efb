#pragma once

#include "xf86gc.h"

extern int OverlayGCIndex;
void installOverlayDrawing(XServerScreen* running);
void TARNEX_OverlayComputeCompositeClip(XGC* gc, XWindow* window);
