// Distributes a surface's pixels over memory channels and banks, so that neighbouring tiles are in different ones.
#pragma once

#include "client/context/entry/draw_buf.h"

// Address bits that select the channel and the bank.
struct BankBits {
  std::uint32_t first, second, third, fourth;
};

// Memory that a surface with the layout `words` needs.
struct MappedLayout {
  MemoryMappingParams words;
  std::uint32_t alignment, size;  // bytes
};

extern "C" {
// 0: there is no such layout. Bit x of a pixel's column and bit y of its row determine the first two bank bits, bit 4
// of both the others; `bytes` are consecutive in one channel.
int __FerronAnalyzeMemoryMapping(const BankBits* banks, std::uint32_t x, std::uint32_t y, std::uint32_t bytes,
                                 std::uint32_t width, std::uint32_t height, MappedLayout* layout);
// For chips with two pipes, whose memory bus is narrower. `swap`: width and height are exchanged.
int __KorrinAnalyzeMemoryMapping(const BankBits* banks, std::uint32_t width, std::uint32_t height, int swap,
                                 std::uint32_t mode, MappedLayout* layout);
}
