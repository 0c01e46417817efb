// Depth tests of pixels that lie side by side.
#pragma once

#include "client/context/entry/buffer_record.h"

using DepthRowsProc = decltype(DepthBufferRecord::testRows);

// Where depths of 24 bits lie in their words; the stencil value has the rest.
enum class DepthBits { lower, upper };

// By function; 8 further on without writes, 16 further on for words of 32 bits.
DepthRowsProc depthRowsProc(int index, DepthBits bits);
