// State of primitives: polygons, lines, points, viewport and scissor, from GL's terms into registers.
#pragma once

#include "client/core/imports.h"

extern "C" {
// Of the state groups
void __TavikUpdatePolygonState(ContextRecord* ctx);
void __TavikUpdatePolygonOffsetState(ContextRecord* ctx);
void __TavikUpdateLineState(ContextRecord* ctx);
void __TavikUpdatePointState(ContextRecord* ctx);
void __TavikUpdateCullState(ContextRecord* ctx);
void __TavikUpdateViewportState(ContextRecord* ctx);
void __TavikUpdateScissorState(ContextRecord* ctx);

void __TavikComputeViewportRegs(ContextRecord* ctx);
int __TavikComputeScissorRect(ContextRecord* ctx);  // did the words change?
int __TavikSetScissorStateFromRect(ContextRecord* ctx, GLDrawable* drawable, const SurfaceRectangle* rectangle);
}
