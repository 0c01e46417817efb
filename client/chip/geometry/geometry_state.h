// Converts GL's polygon, line, point, viewport and scissor state to registers.
#pragma once

#include "client/core/imports.h"

extern "C" {
// Updates that validation runs for dirty state groups
void __TavikUpdatePolygonState(ContextRecord* ctx);
void __TavikUpdatePolygonOffsetState(ContextRecord* ctx);
void __TavikUpdateLineState(ContextRecord* ctx);
void __TavikUpdatePointState(ContextRecord* ctx);
void __TavikUpdateCullState(ContextRecord* ctx);
void __TavikTCLUpdateCullingState(ContextRecord* ctx);  // with hardware transform
void __TavikUpdateViewportState(ContextRecord* ctx);
void __TavikUpdateScissorState(ContextRecord* ctx);

void __TavikComputeViewportRegs(ContextRecord* ctx);
int __TavikComputeScissorRect(ContextRecord* ctx);  // 1: the registers changed
int __TavikSetScissorStateFromRect(ContextRecord* ctx, GLDrawable* drawable, const SurfaceRectangle* rectangle);
}
