// Depth tests of pixels that lie side by side.
#pragma once

#include "client/context/entry/buffer_record.h"

using DepthRowProc = decltype(DepthBufferRecord::testRow);

// Where depths of 24 bits lie in their words; the stencil value has the rest.
enum class DepthBits { lower, upper };

// By function; 8 further on without writes, 16 further on for words of 32 bits.
DepthRowProc depthRowProc(int index, DepthBits bits);
