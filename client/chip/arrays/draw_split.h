// Where a draw may be cut.
#pragma once

#include "client/core/forward.h"
#include "client/core/gl_zox.h"

constexpr GLsizei wholeOnly = -1;
// How many vertices belong to the element before a cut and to the one behind it.
GLsizei sharedVertices(const ContextRecord* ctx, GLenum mode);
constexpr GLsizei partVertices = 12;  // a multiple of it is made of whole elements, and of an even number of them
constexpr GLsizei longestDraw = 65535 / partVertices * partVertices;  // vertices that a packet counts
