// Entries for one application, which draws triangles out of buffer objects and hardly ever changes anything but places
// and numbers. Each does what GL asks; a call that the application would not make goes the usual way.
#pragma once

#include "client/context/context.h"

// Is the fast path on, and does the present state allow it?
bool onFastPath(const ContextRecord* ctx);
// Does the dispatch table need the fast path's state calls?
bool needsFastEntries(const ContextRecord* ctx);
// Installs them, or the usual ones again.
void installFastPath(ContextRecord* ctx);

extern "C" {
void __glim_TavikTCLDrawElementsFastPathDoom3(GLenum mode, GLsizei count, GLenum type, const void* indices);
// Triangles with small indices, which go into the command buffer. 0: something of it lies in client memory.
int __TavikTCLProcessArrayPrimitiveWithIndicesFastPathDoom3(ContextRecord* ctx, const GLuint* indices,
                                                            std::uint32_t count);
}
