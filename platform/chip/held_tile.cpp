#include "platform/chip/held_tile.h"

#include <algorithm>

namespace chip {

namespace {

// Does every block of a row have exactly these lanes set?
bool all(const std::uint8_t* blocks, std::uint8_t lanes) {
  return std::all_of(blocks, blocks + blocksAcross, [lanes](std::uint8_t one) { return one == lanes; });
}

}  // namespace

void HeldTile::open(const OpenTarget& from, std::int32_t newLeft, std::int32_t newTop) {
  buffer = &from;
  left = newLeft, top = newTop;
  wordCount = std::max(from.target.bytes / 4u, 1u);
  rows.resize(std::max<std::size_t>(rows.size(), tileBlocks * wordCount * samples()));
  for (unsigned s = 0; s < samples(); ++s) valid[s].fill(0), changed[s].fill(0);
}

void HeldTile::close() {
  for (unsigned s = 0; s < samples(); ++s)
    for (unsigned first = 0; first < tileBlocks; first += blocksAcross) {
      if (buffer->rows && all(&changed[s][first], 255)) {
        buffer->storeBlocks(x(first), y(first), blocksAcross, words(first, s));
        continue;
      }
      for (unsigned block = first; block < first + blocksAcross; ++block)
        if (const unsigned lanes = changed[s][block]) {
          PixelWords given;
          std::copy_n(words(block, s), wordCount, given.word);
          buffer->store(x(block), y(block), s, lanes, given);
        }
    }
  buffer = nullptr;
}

void HeldTile::fill(unsigned block, unsigned lanes, const PixelWords& given, std::int32_t kept) {
  PixelWords next = given;
  if (kept) {
    want(block, 0, lanes);
    next.word[0] |= *words(block, 0) & kept;
  }
  put(block, 0, lanes, next);
}

void HeldTile::fillRow(unsigned first, const PixelWords& given, std::int32_t kept) {
  IntLanes* const to = words(first, 0);
  if (kept && buffer->rows && all(&valid[0][first], 0))
    buffer->loadBlocks(x(first), y(first), blocksAcross, to);
  else if (kept)
    for (unsigned i = 0; i < blocksAcross; ++i) want(first + i, 0, 255);
  for (unsigned w = 0; w < wordCount; ++w) {
    const IntLanes word = given.word[w];
    if (kept)
      for (unsigned i = 0; i < blocksAcross; ++i) to[i] = word | (to[i] & kept);
    else
      for (unsigned i = 0; i < blocksAcross; ++i) to[i * wordCount + w] = word;
  }
  std::fill_n(&valid[0][first], blocksAcross, 255);
  std::fill_n(&changed[0][first], blocksAcross, 255);
}

void HeldTile::wantSamples(unsigned block, unsigned lanes) {
  unsigned held = 0;
  for (unsigned s = 0; s < samples(); ++s) held |= valid[s][block];
  if (held || lanes != 255 || !buffer->quads || buffer->target.depth) {
    for (unsigned s = 0; s < samples(); ++s) want(block, s, lanes);
    return;
  }
  buffer->loadSamples(x(block), y(block), words(block, 0), tileBlocks);
  for (unsigned s = 0; s < samples(); ++s) valid[s][block] = 255;
}

void HeldTile::read(unsigned block, unsigned sample, unsigned lanes) {
  IntLanes mask, whole, *const to = words(block, sample);
  std::uint8_t& held = valid[sample][block];
  if (buffer->loadBlock(x(block), y(block), sample, whole)) {
    lanesOf(mask, held);
    *to = mask ? *to : whole;
    held = 255;
    return;
  }
  PixelWords found{};
  buffer->load(x(block), y(block), sample, lanes, found);
  lanesOf(mask, lanes);
  for (unsigned w = 0; w < wordCount; ++w) to[w] = mask ? found.word[w] : to[w];
  held |= static_cast<std::uint8_t>(lanes);
}

}  // namespace chip
