// Curved triangles that the vertex engine makes the vertices of. The streams have been settled for all elements.
#pragma once

#include "client/core/forward.h"

extern "C" {
// Of the arrays from the state's first element on.
void __TavikTCLProcessArrayHosPrimitive(ContextRecord* ctx, GLenum mode, std::uint32_t count);
void __TavikTCLProcessIndexArrayHosPrimitive(ContextRecord* ctx, GLenum mode, std::uint32_t count, GLenum type,
                                             const void* indices);
// 0: nothing is drawn, and the processor must read the indices. This one settles the streams itself.
int __TavikTCLProcessIndexBufferHosPrimitive(ContextRecord* ctx, GLenum mode, std::uint32_t count, GLenum type,
                                             ObjectBuffer* elements, std::uint64_t offset);
void __TavikTCLGetHosTriangle(GLenum mode, GLenum type, const void* indices, std::uint32_t corner[3],
                              std::uint32_t triangle);
}
