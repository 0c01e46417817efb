// Entry points for one application that draws triangles from buffer objects and changes hardly anything but offsets and
// counts. Each conforms to GL; calls that the application would not make take the usual path.
#pragma once

#include "client/context/context.h"

// Is the fast path enabled, and does the current state allow it?
bool onFastPath(const ContextRecord* ctx);
// Does the dispatch table need the fast path's state calls?
bool needsFastEntries(const ContextRecord* ctx);
// Installs these, or the usual ones again.
void installFastPath(ContextRecord* ctx);

extern "C" {
void __glim_TavikTCLDrawElementsFastPathDoom3(GLenum mode, GLsizei count, GLenum type, const void* indices);
// Draws triangles with their indices in the command buffer. 0: the usual path must draw, for instance because an array
// is in client memory.
int __TavikTCLProcessArrayPrimitiveWithIndicesFastPathDoom3(ContextRecord* ctx, const GLuint* indices,
                                                            std::uint32_t count);
}
