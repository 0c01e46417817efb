// How a surface's pixels are spread over the memory's channels and banks, so that neighbouring tiles lie in different
// ones.
#pragma once

#include "client/context/entry/draw_buf.h"

// Where the chip finds channel and bank: bits of an address.
struct BankBits {
  std::uint32_t first, second, third, fourth;
};

// What a surface needs that is laid out by `words`.
struct MappedLayout {
  MemoryMappingParams words;
  std::uint32_t alignment, size;  // bytes
};

extern "C" {
// 0: there is no such layout. `x` and `y` are the bits of a pixel's place that choose the first two, 4 and 4 choose the
// others; `bytes` together in one channel.
int __FerronAnalyzeMemoryMapping(const BankBits* banks, std::uint32_t x, std::uint32_t y, std::uint32_t bytes,
                                 std::uint32_t width, std::uint32_t height, MappedLayout* layout);
// For the narrow bus of two pipes. `swap`: width and height are exchanged.
int __KorrinAnalyzeMemoryMapping(const BankBits* banks, std::uint32_t width, std::uint32_t height, int swap,
                                 std::uint32_t mode, MappedLayout* layout);
}
