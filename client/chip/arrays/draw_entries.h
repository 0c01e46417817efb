// GL entry points for draws of arrays besides those that each row of gl_entries.def declares (immediate/entries.h).
#pragma once

#include "client/dispatch/gl_routines.h"

extern "C" {
// For unfilled polygons and PN triangles:
decltype(__glim_DrawArrays) __glim_TavikTCLDrawArrays_Slow;
decltype(__glim_DrawElements) __glim_TavikTCLDrawElements_Slow;
decltype(__glim_DrawElementArrayZOX) __glim_TavikTCLDrawElementArrayZOX_Slow;
decltype(__glim_DrawRangeElementArrayZOX) __glim_TavikTCLDrawRangeElementArrayZOX_Slow;
// Of vendor extensions:
decltype(__glim_DrawElementsTNX) __glim_TavikDrawElementsTNX;
decltype(__glim_DrawWireTrianglesTNX) __glim_TavikDrawWireTrianglesTNX;
}
