#include "platform/chip/target.h"

namespace chip {

std::uint64_t samplePlace(const Target& target, std::uint32_t x, std::uint32_t y, unsigned s) {
  const std::uint64_t n = target.samples, pitch = target.pitch;
  const std::uint32_t q = (y & 2) | (x >> 1 & 1), element = 2 * (y & 1) + (x & 1), block = 2 * (x >> 2) + (y >> 2 & 1);
  if (!target.depth) {
    const std::uint64_t bytes = target.bytes;
    return 16 * bytes * n * block + 8 * bytes * n * pitch * (y >> 3) + 16 * bytes * s + 4 * bytes * (q ^ (s & 1)) +
           bytes * element;
  }
  const std::uint64_t k = target.bytes / 2;
  std::uint64_t inside;
  if (n == 2) {
    inside = 8 * q + 4 * s;
  } else if (n == 4) {
    inside = 16 * (k == 2 && x >> 2 & 1 ? q ^ 2 : q) + 4 * s;
  } else {
    inside = s < 4 ? 16 * q + 4 * s : 64 + 8 * q + 4 * (s - 4);
  }
  return 32 * k * n * block + 16 * k * n * pitch * (y >> 3) + 2 * k * (inside + element);
}

std::uint64_t mappedPlace(const Target& target, std::uint32_t x, std::uint32_t y, unsigned sample) {
  const auto [c, d, e, g, f, l, h] = target.mapping;
  const std::uint32_t m = ((x >> 2 & 0x3FF) >> (c >> 4 & 3)) & 0x1FF, o = ((y >> 2 & 0x3FF) >> (c >> 8 & 3)) & 0x1FF;
  const std::uint32_t r = (h + m * l + o * (l >> 16)) & 0xFFFF, t = (f + o * (g >> 16) + m * g) & 0xFFFF;
  std::uint32_t bank = 0;
  for (int i = 0; i < 8; ++i) bank |= (c >> (16 + i) & 1 ? t >> (7 - i) & 1 : r >> i & 1) << (7 - i);
  std::uint64_t place = 0;
  for (int i = 0; i < 10; ++i) {
    const std::uint32_t pick = (i < 8 ? d >> 4 * i : e >> 4 * (i - 8)) & 15;
    const std::uint32_t bit = pick < 2 ? 0 : pick < 5 ? y >> pick : pick < 8 ? x >> (pick - 3) : bank >> (pick - 8);
    place |= std::uint64_t{bit & 1} << (6 + i);
  }
  const std::uint32_t rows = (f >> 16) * ((t >> (c >> 24 & 7)) & 0x1FF),
                      columns = (h >> 16) * ((r >> (c >> 28 & 7)) & 0x1FF);
  place |= std::uint64_t{(rows + columns) >> (c >> 12 & 15)} << 16;
  if (target.samples > 1) {
    const unsigned shift = target.samples == 2 ? 1 : target.samples == 4 ? 2 : 3;
    const std::uint32_t upper = target.depth          ? 0
                                : target.samples == 2 ? (y >> 1 & 1) << 4 | (x >> 3 & 1) << 3
                                                      : (y >> 1 & 1) << 5 | (x >> 3 & 1) << 4;
    return place | (std::uint64_t{2 * (y & 1) + (x & 1) + upper} << shift | sample);
  }
  const TileSize tile = tileSize(surfaceTiling(false, 1, target.bytes), target.bytes);
  return place | (y >> 1 & 1) << 5 | ((y % tile.height * tile.width + x % tile.width) * target.bytes & 31);
}

std::uint64_t reachOf(const Target& target, std::uint32_t right, std::uint32_t bottom) {
  if (right == 0 || bottom == 0) return 0;
  if (target.mapped()) {
    std::uint64_t last = 0;
    for (std::uint32_t y = 0; y < bottom; y += 4)
      for (std::uint32_t x = 0; x < right; x += 4) last = std::max(last, mappedPlace(target, x, y, 0) | 0xFFFF);
    return last + 1;
  }
  const std::uint32_t rows = roundUp(bottom, 8);
  if (target.samples > 1) {
    const std::uint32_t columns = std::max(target.pitch, roundUp(right, 4));
    return std::uint64_t{columns} * rows * target.bytes * target.samples;
  }
  return target.layout().touched(0, 0, right * target.bytes, bottom).end;
}

namespace {

template <unsigned wordCount, class Word>
void loadPair(const std::byte* from, unsigned lane, unsigned lanes, PixelWords& words) {
  Word pair[2 * wordCount] = {};
  if ((lanes >> lane & 3) == 3) {
    std::memcpy(pair, from, sizeof pair);
  } else {
    const unsigned one = lanes >> lane & 1 ? 0 : 1;
    std::memcpy(pair + one * wordCount, from + one * sizeof(Word) * wordCount, sizeof(Word) * wordCount);
  }
  for (unsigned i = 0; i < 2; ++i)
    for (unsigned w = 0; w < wordCount; ++w)
      words.word[w][lane + i] = static_cast<std::int32_t>(pair[i * wordCount + w]);
}

template <unsigned wordCount, class Word>
void storePair(std::byte* to, unsigned lane, unsigned lanes, const PixelWords& words) {
  Word pair[2 * wordCount];
  for (unsigned i = 0; i < 2; ++i)
    for (unsigned w = 0; w < wordCount; ++w) pair[i * wordCount + w] = static_cast<Word>(words.word[w][lane + i]);
  if ((lanes >> lane & 3) == 3) {
    std::memcpy(to, pair, sizeof pair);
  } else {
    const unsigned one = lanes >> lane & 1 ? 0 : 1;
    std::memcpy(to + one * sizeof(Word) * wordCount, pair + one * wordCount, sizeof(Word) * wordCount);
  }
}

// Converts four pixels of a row to dwords and back.
template <unsigned bytes>
__m128i loadFour(const std::byte* from) {
  if (bytes == 4) return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
  return _mm_unpacklo_epi16(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(from)), _mm_setzero_si128());
}
template <unsigned bytes>
void storeFour(std::byte* to, __m128i pixels) {
  if (bytes == 4) return _mm_storeu_si128(reinterpret_cast<__m128i*>(to), pixels);
  const __m128i extended = _mm_srai_epi32(_mm_slli_epi32(pixels, 16), 16);  // so the saturating pack keeps all bits
  _mm_storel_epi64(reinterpret_cast<__m128i*>(to), _mm_packs_epi32(extended, extended));
}

template <unsigned bytes>
void loadRows(const std::byte* upper, const std::byte* lower, unsigned count, IntLanes* blocks) {
  for (unsigned i = 0; i < count; ++i) {
    const __m128i above = loadFour<bytes>(upper + 4 * bytes * i), below = loadFour<bytes>(lower + 4 * bytes * i);
    joinHalves(blocks[i], _mm_unpacklo_epi64(above, below), _mm_unpackhi_epi64(above, below));
  }
}
template <unsigned bytes>
void storeRows(std::byte* upper, std::byte* lower, unsigned count, const IntLanes* blocks) {
  for (unsigned i = 0; i < count; ++i) {
    __m128i halves[2];
    std::memcpy(halves, &blocks[i], sizeof halves);
    storeFour<bytes>(upper + 4 * bytes * i, _mm_unpacklo_epi64(halves[0], halves[1]));
    storeFour<bytes>(lower + 4 * bytes * i, _mm_unpackhi_epi64(halves[0], halves[1]));
  }
}

}  // namespace

void OpenTarget::loadBlocks(std::uint32_t x, std::uint32_t y, unsigned count, IntLanes* blocks) const {
  const auto load = target.bytes == 4 ? loadRows<4> : loadRows<2>;
  load(memory + map->at(x, y), memory + map->at(x, y + 1), count, blocks);
}

void OpenTarget::storeBlocks(std::uint32_t x, std::uint32_t y, unsigned count, const IntLanes* blocks) const {
  const auto store = target.bytes == 4 ? storeRows<4> : storeRows<2>;
  store(memory + map->at(x, y), memory + map->at(x, y + 1), count, blocks);
}

void OpenTarget::loadQuads(std::uint32_t x, std::uint32_t y, unsigned sample, IntLanes& block) const {
  const std::byte *left = memory + samplePlace(target, x, y, sample),
                  *right = memory + samplePlace(target, x + 2, y, sample);
  if (target.bytes == 4)
    joinHalves(block, loadFour<4>(left), loadFour<4>(right));
  else
    joinHalves(block, loadFour<2>(left), loadFour<2>(right));
}

void OpenTarget::storeQuads(std::uint32_t x, std::uint32_t y, unsigned sample, const IntLanes& block) const {
  std::byte *left = memory + samplePlace(target, x, y, sample), *right = memory + samplePlace(target, x + 2, y, sample);
  __m128i halves[2];
  std::memcpy(halves, &block, sizeof halves);
  if (target.bytes == 4)
    storeFour<4>(left, halves[0]), storeFour<4>(right, halves[1]);
  else
    storeFour<2>(left, halves[0]), storeFour<2>(right, halves[1]);
}

void OpenTarget::loadSamples(std::uint32_t x, std::uint32_t y, IntLanes* blocks, std::size_t apart) const {
  const std::byte* from = memory + samplePlace(target, x, y, 0);
  const auto load = [&]<unsigned bytes>(std::integral_constant<unsigned, bytes>) {
    for (unsigned s = 0; s < target.samples; ++s, from += 16 * bytes) {
      const __m128i first = loadFour<bytes>(from), second = loadFour<bytes>(from + 4 * bytes);
      joinHalves(blocks[s * apart], s & 1 ? second : first, s & 1 ? first : second);
    }
  };
  if (target.bytes == 4)
    load(std::integral_constant<unsigned, 4>{});
  else
    load(std::integral_constant<unsigned, 2>{});
}

void OpenTarget::loadPairs(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes, PixelWords& words) const {
  for (unsigned lane = 0; lane < laneCount; lane += 2) {
    if (!(lanes >> lane & 3)) continue;
    const std::byte* from = memory + place(x + lane / 4 * 2, y + (lane >> 1 & 1), sample);
    switch (target.bytes) {
      case 1:
        loadPair<1, std::uint8_t>(from, lane, lanes, words);
        break;
      case 2:
        loadPair<1, std::uint16_t>(from, lane, lanes, words);
        break;
      case 4:
        loadPair<1, std::uint32_t>(from, lane, lanes, words);
        break;
      case 8:
        loadPair<2, std::uint32_t>(from, lane, lanes, words);
        break;
      default:
        loadPair<4, std::uint32_t>(from, lane, lanes, words);
    }
  }
}

void OpenTarget::storePairs(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes,
                            const PixelWords& words) const {
  for (unsigned lane = 0; lane < laneCount; lane += 2) {
    if (!(lanes >> lane & 3)) continue;
    std::byte* to = memory + place(x + lane / 4 * 2, y + (lane >> 1 & 1), sample);
    switch (target.bytes) {
      case 1:
        storePair<1, std::uint8_t>(to, lane, lanes, words);
        break;
      case 2:
        storePair<1, std::uint16_t>(to, lane, lanes, words);
        break;
      case 4:
        storePair<1, std::uint32_t>(to, lane, lanes, words);
        break;
      case 8:
        storePair<2, std::uint32_t>(to, lane, lanes, words);
        break;
      default:
        storePair<4, std::uint32_t>(to, lane, lanes, words);
    }
  }
}

}  // namespace chip
