// Draws from client arrays without a call for each element, for fixed-function vertices in the software transform.
#pragma once

#include "client/core/forward.h"

// Call them in the scope of BuffersInUse. False: the elements must be replayed (replay.h).
bool drawCachedArrays(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);
bool drawCachedElements(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices);
