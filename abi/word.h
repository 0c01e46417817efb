// The records in this folder cross between the client driver, the display driver, the kernel module and the GL library.
// A Word is a member that is as wide as a pointer: a handle, an address or a length of the caller.
#pragma once

#include <cstddef>
#include <cstdint>

using Word = std::uintptr_t;
using SignedWord = std::intptr_t;

// Fence value: counts submissions. Stamps are compared as signed numbers.
using Stamp = std::int64_t;

// A clip rectangle of the X server: x2 and y2 are exclusive.
struct ClipRect {
  std::uint16_t x1, y1, x2, y2;
};
