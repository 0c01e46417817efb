// Where a draw may be cut.
#pragma once

#include "client/core/gl_zox.h"

constexpr GLsizei wholeOnly = -1;
// By mode: vertices that belong to the element before a cut and to the one behind it.
constexpr GLsizei sharedVertices[10] = {0, 0, wholeOnly, 1, 0, 2, wholeOnly, 0, 2, wholeOnly};
constexpr GLsizei partVertices = 12;  // a multiple of it is made of whole elements, and of an even number of them
constexpr GLsizei longestDraw = 65535 / partVertices * partVertices;  // vertices that a packet counts
