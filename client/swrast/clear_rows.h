// Clears of depth and stencil buffers. The two can share a pixel's word, so a clear replaces only its own bits.
#pragma once

#include <cstdint>
#include <cstring>

#include "client/swrast/ownership.h"

template <class Word>
void replaceBits(std::uint8_t* row, int count, Word bits, Word value) {
  const Word kept = static_cast<Word>(~bits), put = value & bits;
  for (int i = 0; i < count; ++i, row += sizeof(Word)) {
    Word word;
    std::memcpy(&word, row, sizeof word);
    word = static_cast<Word>((word & kept) | put);
    std::memcpy(row, &word, sizeof word);
  }
}

// Stores `value` in all pixels of the clip box. Only `store(x, y, value)` knows the layout: which bits it writes is
// found by storing 0 and ~0 in the first pixel of a row.
template <class Word>
void clearWords(ContextRecord* ctx, DrawBuf* surface, std::uint32_t value, auto address, auto store) {
  const auto& clip = ctx->vertex.transform.clipBox;
  const int width = clip.x1 - clip.x0;
  if (width <= 0) return;
  for (int y = clip.y0; y < clip.y1; ++y) {
    if (!isPlainRow(ctx, surface, clip.x0, y, width)) {
      for (int x = clip.x0; x < clip.x1; ++x) store(x, y, value);
      continue;
    }
    auto* const row = static_cast<std::uint8_t*>(address(ctx, surface, clip.x0, y));
    const auto stored = [&](std::uint32_t what) {
      store(clip.x0, y, what);
      Word word;
      std::memcpy(&word, row, sizeof word);
      return word;
    };
    const Word bits = stored(0) ^ stored(~0u);
    replaceBits(row, width, bits, stored(value));
  }
}

void clearPixels(ContextRecord* ctx, DrawBuf* surface, std::uint32_t value, auto address, auto store) {
  const auto clear = [&]<class Word>(Word) { clearWords<Word>(ctx, surface, value, address, store); };
  if (surface->bytesPerPixel == 4) return clear(std::uint32_t());
  if (surface->bytesPerPixel == 2) return clear(std::uint16_t());
  clear(std::uint8_t());
}
