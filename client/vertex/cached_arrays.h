// Draws from client arrays without a call for each element, while the processor transforms vertices of fixed function.
#pragma once

#include "client/core/forward.h"

// Both between a look at the arrays' buffers and their release. False: the elements have to come one by one (replay.h).
bool drawCachedArrays(ContextRecord* ctx, GLenum mode, GLint first, GLsizei count);
bool drawCachedElements(ContextRecord* ctx, GLenum mode, GLsizei count, GLenum type, const void* indices);
