// Depth tests for rows of consecutive pixels.
#pragma once

#include "client/context/entry/buffer_record.h"

using DepthRowsProc = decltype(DepthBufferRecord::testRows);

// Position of 24-bit depths in their words; the stencil value has the remaining byte.
enum class DepthBits { lower, upper };

// `index`: function - GL_NEVER, plus 8 without depth writes, plus 16 for 32-bit words.
DepthRowsProc depthRowsProc(int index, DepthBits bits);
