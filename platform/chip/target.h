// A buffer that is drawn to: where its pixels and samples lie.
#pragma once

#include <array>

#include "platform/chip/pixel_format.h"
#include "platform/chip/pixel_map.h"

namespace chip {

struct Target {
  std::uint32_t address = 0, pitch = 0;  // pixels
  std::uint8_t bytes = 0;                // of a pixel; 0: no buffer
  std::uint8_t samples = 1;
  bool depth = false;
  Tiling tiling = Tiling::linear;
  std::array<std::uint32_t, 7>
      mapping{};  // the chips with wide addresses can mix banks and tiles; word 0 bit 0: they do

  explicit operator bool() const { return bytes != 0; }
  bool operator==(const Target&) const = default;
  bool mapped() const { return mapping[0] & 1; }
  Layout layout() const { return {tiling, pitch * bytes}; }
};

// The place of a sample's pixel from the buffer's start.
std::uint64_t samplePlace(const Target& target, std::uint32_t x, std::uint32_t y, unsigned sample);
std::uint64_t mappedPlace(const Target& target, std::uint32_t x, std::uint32_t y, unsigned sample);
// How many bytes from the start on the pixels below (right, bottom) can touch.
std::uint64_t reachOf(const Target& target, std::uint32_t right, std::uint32_t bottom);

// A target while it is drawn to.
struct OpenTarget {
  Target target;
  PixelMapPointer map;
  std::byte* memory = nullptr;
  std::uint64_t size = 0;
  bool fours = false;  // four pixels beside each other are 16 bytes in one piece

  void findRuns() {
    fours = map && target.bytes == 4 && target.tiling != Tiling::byteMicro && target.tiling != Tiling::byteBoth;
  }
  std::uint64_t place(std::uint32_t x, std::uint32_t y, unsigned sample) const {
    if (target.mapped()) return mappedPlace(target, x, y, sample);
    return target.samples > 1 ? samplePlace(target, x, y, sample) : map->at(x, y);
  }
  // Eight pixels from (x, y) on, in the order of the lanes; x is a multiple of 4 and y of 2. Only pairs with a lane
  // that is asked for are touched.
  LANES_INLINE void load(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes, PixelWords& words) const {
#ifdef __AVX2__
    if (fours) {
      const auto row = [&](unsigned number) {
        const auto* from = reinterpret_cast<const int*>(memory + map->at(x, y + number));
        return lanes == 255 ? _mm_loadu_si128(reinterpret_cast<const __m128i*>(from))
                            : _mm_maskload_epi32(from, rowMask(lanes, 2 * number));
      };
      const __m128i upper = row(0), lower = row(1);
      const __m256i block = _mm256_set_m128i(_mm_unpackhi_epi64(upper, lower), _mm_unpacklo_epi64(upper, lower));
      std::memcpy(&words.word[0], &block, sizeof block);
      return;
    }
#endif
    loadPairs(x, y, sample, lanes, words);
  }
  LANES_INLINE void store(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes,
                          const PixelWords& words) const {
#ifdef __AVX2__
    if (fours) {
      __m128i halves[2];
      std::memcpy(halves, &words.word[0], sizeof halves);
      const auto row = [&](unsigned number, const __m128i& pixels) {
        auto* to = reinterpret_cast<int*>(memory + map->at(x, y + number));
        if (lanes == 255)
          _mm_storeu_si128(reinterpret_cast<__m128i*>(to), pixels);
        else
          _mm_maskstore_epi32(to, rowMask(lanes, 2 * number), pixels);
      };
      row(0, _mm_unpacklo_epi64(halves[0], halves[1]));
      row(1, _mm_unpackhi_epi64(halves[0], halves[1]));
      return;
    }
#endif
    storePairs(x, y, sample, lanes, words);
  }

 private:
#ifdef __AVX2__
  // All bits of each pixel of a block's row that is among the lanes; `first` is the row's first lane.
  static __m128i rowMask(unsigned lanes, unsigned first) {
    const __m128i bits = _mm_setr_epi32(1, 2, 16, 32);
    return _mm_cmpeq_epi32(_mm_and_si128(_mm_set1_epi32(static_cast<int>(lanes >> first)), bits), bits);
  }
#endif
  void loadPairs(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes, PixelWords& words) const;
  void storePairs(std::uint32_t x, std::uint32_t y, unsigned sample, unsigned lanes, const PixelWords& words) const;
};

}  // namespace chip
