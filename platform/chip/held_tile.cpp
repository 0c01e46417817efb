#include "platform/chip/held_tile.h"

#include <algorithm>

namespace chip {

void HeldTile::open(const OpenTarget& from, std::int32_t newLeft, std::int32_t newTop) {
  buffer = &from;
  left = newLeft, top = newTop;
  wordCount = std::max(from.target.bytes / 4u, 1u);
  rows.resize(std::max<std::size_t>(rows.size(), tileBlocks * wordCount * samples()));
  for (unsigned s = 0; s < samples(); ++s) valid[s].fill(0), changed[s].fill(0);
}

void HeldTile::close() {
  for (unsigned s = 0; s < samples(); ++s)
    for (unsigned block = 0; block < tileBlocks; ++block)
      if (const unsigned lanes = changed[s][block]) {
        PixelWords given;
        for (unsigned w = 0; w < wordCount; ++w) given.word[w] = words(block, s)[w];
        buffer->store(x(block), y(block), s, lanes, given);
      }
  buffer = nullptr;
}

void HeldTile::read(unsigned block, unsigned sample, unsigned lanes) {
  PixelWords found{};
  buffer->load(x(block), y(block), sample, lanes, found);
  IntLanes mask, *const to = words(block, sample);
  lanesOf(mask, lanes);
  for (unsigned w = 0; w < wordCount; ++w) to[w] = mask ? found.word[w] : to[w];
  valid[sample][block] |= static_cast<std::uint8_t>(lanes);
}

}  // namespace chip
