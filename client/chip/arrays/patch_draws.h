// PN triangles that the vertex engine tessellates. The streams must be resolved for all elements beforehand.
#pragma once

#include "client/core/forward.h"

extern "C" {
// Draws from the arrays, starting at the state's first element.
void __TavikTCLProcessArrayHosPrimitive(ContextRecord* ctx, GLenum mode, std::uint32_t count);
void __TavikTCLProcessIndexArrayHosPrimitive(ContextRecord* ctx, GLenum mode, std::uint32_t count, GLenum type,
                                             const void* indices);
// 0: nothing is drawn, and the CPU must read the indices. This routine resolves the streams itself.
int __TavikTCLProcessIndexBufferHosPrimitive(ContextRecord* ctx, GLenum mode, std::uint32_t count, GLenum type,
                                             ObjectBuffer* elements, std::uint64_t offset);
void __TavikTCLGetHosTriangle(GLenum mode, GLenum type, const void* indices, std::uint32_t corner[3],
                              std::uint32_t triangle);
}
