// A copy of one tile of a buffer while it is drawn to, with its blocks of eight pixels in sequence. The rows of the
// buffer itself are so far apart that they would evict each other from the L1 cache.
#pragma once

#include <array>
#include <vector>

#include "platform/chip/target.h"

namespace chip {

constexpr std::int32_t tileWidth = 64, tileHeight = 16;
constexpr unsigned blocksAcross = tileWidth / 4;
constexpr unsigned tileBlocks = tileWidth * tileHeight / laneCount;

// Converts masks of the pixels in a block's two rows to a mask of lanes.
inline unsigned blockLanes(std::uint32_t upper, std::uint32_t lower) {
  return (upper & 3) | (lower & 3) << 2 | (upper & 12) << 2 | (lower & 12) << 4;
}

class HeldTile {
 public:
  void open(const OpenTarget& from, std::int32_t newLeft, std::int32_t newTop);
  // Writes the changed pixels back to the buffer.
  void close();

  bool isOpen() const { return buffer; }
  unsigned samples() const { return buffer->target.samples; }

  // The dwords of a block's pixels: a row for the first dword of each pixel, then one for the second. Lanes must be
  // loaded with `want` before they are read, and marked with `wrote` when they are written.
  IntLanes* words(unsigned block, unsigned sample) {
    return reinterpret_cast<IntLanes*>(&rows[(sample * tileBlocks + block) * wordCount]);
  }
  void want(unsigned block, unsigned sample, unsigned lanes) {
    if (const unsigned missing = lanes & ~unsigned{valid[sample][block]}) read(block, sample, missing);
  }
  void wantSamples(unsigned block, unsigned lanes);
  void wrote(unsigned block, unsigned sample, unsigned lanes) {
    valid[sample][block] |= static_cast<std::uint8_t>(lanes);
    changed[sample][block] |= static_cast<std::uint8_t>(lanes);
  }
  // Writes these words to some lanes.
  void put(unsigned block, unsigned sample, unsigned lanes, const PixelWords& given) {
    IntLanes* const to = words(block, sample);
    IntLanes mask;
    lanesOf(mask, lanes);
    for (unsigned w = 0; w < wordCount; ++w) to[w] = mask ? given.word[w] : to[w];
    wrote(block, sample, lanes);
  }
  // These write to some lanes, or to a whole row of blocks, and keep the `kept` bits of the first word.
  void fill(unsigned block, unsigned lanes, const PixelWords& given, std::int32_t kept);
  void fillRow(unsigned firstBlock, const PixelWords& given, std::int32_t kept);

 private:
  void read(unsigned block, unsigned sample, unsigned lanes);
  std::uint32_t x(unsigned block) const { return static_cast<std::uint32_t>(left) + block % blocksAcross * 4; }
  std::uint32_t y(unsigned block) const { return static_cast<std::uint32_t>(top) + block / blocksAcross * 2; }

  const OpenTarget* buffer = nullptr;
  std::int32_t left = 0, top = 0;
  unsigned wordCount = 0;
  std::vector<Row> rows;
  std::array<std::array<std::uint8_t, tileBlocks>, 6> valid, changed;  // a bit for each lane, by sample and block
};

}  // namespace chip
