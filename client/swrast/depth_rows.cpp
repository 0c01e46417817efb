#include "client/swrast/depth_rows.h"

#include <algorithm>
#include <array>

#include "client/swrast/depth_tests.h"
#include "client/swrast/four_words.h"

namespace {

// The fragments' bits in a mask word.
constexpr auto fragmentBits = [] {
  std::array<std::uint32_t, 32> bits;
  for (std::size_t i = 0; i < bits.size(); ++i) bits[i] = 0x80000000u >> i;
  return bits;
}();

// Tests `count` pixels, the depths of which `depthAt` gives. Without branches, so that the compiler makes vectors of
// it.
template <class Word, GLenum func, bool writes>
std::uint32_t testWords(std::uint8_t* pixels, std::uint32_t depthMask, int shift, int count, auto depthAt) {
  std::uint32_t passed = 0;
  for (int i = 0; i < count; ++i) {
    Word word;
    std::memcpy(&word, pixels + std::size_t(i) * sizeof word, sizeof word);
    const std::uint32_t depth = depthAt(i), old = word;
    const std::uint32_t passes = -std::uint32_t{passesDepth<func>(depth, (old & depthMask) >> shift)};
    passed |= passes & fragmentBits[std::size_t(i)];
    if constexpr (writes) {
      word = static_cast<Word>(old ^ ((old ^ depth << shift) & depthMask & passes));
      std::memcpy(pixels + std::size_t(i) * sizeof word, &word, sizeof word);
    }
  }
  return passed;
}

// The same for words of 32 bits in a row that lives whole.
template <GLenum func, bool writes>
std::uint32_t testFourWords(std::uint8_t* pixels, std::uint32_t depthMask, int place, int shift, int count,
                            std::uint32_t first, std::uint32_t step) {
  typedef std::uint32_t Four __attribute__((vector_size(16)));
  const __m128i toDepth = _mm_cvtsi32_si128(shift), toPlace = _mm_cvtsi32_si128(place);
  const auto right = [](Four four, __m128i by) {
    return reinterpret_cast<Four>(_mm_srl_epi32(reinterpret_cast<__m128i>(four), by));
  };
  Four unshifted = {first, first + step, first + 2 * step, first + 3 * step};
  std::uint32_t passed = 0;
  for (int i = 0; i < count; i += 4, pixels += 16, unshifted += 4 * step) {
    const Four old = reinterpret_cast<Four>(loadFirst(pixels, count - i)), depth = right(unshifted, toDepth);
    const Four passes = reinterpret_cast<Four>(passesDepth<func>(depth, right(old & depthMask, toPlace)));
    if constexpr (writes) {
      const auto placed = reinterpret_cast<Four>(_mm_sll_epi32(reinterpret_cast<__m128i>(depth), toPlace));
      storeFirst(pixels, reinterpret_cast<__m128i>(old ^ ((old ^ placed) & depthMask & passes)), count - i);
    }
    // The first fragment has a mask word's highest bit.
    const __m128i reversed = _mm_shuffle_epi32(reinterpret_cast<__m128i>(passes), _MM_SHUFFLE(0, 1, 2, 3));
    passed |= static_cast<std::uint32_t>(_mm_movemask_ps(_mm_castsi128_ps(reversed))) << (28 - i);
  }
  return passed & ~0u << (32 - count);
}

template <class Word, DepthBits bits, GLenum func, bool writes>
std::uint32_t testDepthRow(const DepthBufferRecord* record, void* pixels, std::int64_t z, std::int64_t step, int count,
                           std::uint32_t mask) {
  const bool shares = record->bits == 24;
  const int place = shares && bits == DepthBits::upper ? 8 : 0, shift = depthShift(record->bits);
  const std::uint32_t depthMask = shares ? 0xFFFFFFu << place : ~0u;
  const std::int64_t most = record->scale, last = z + (count - 1) * step;
  auto* const row = static_cast<std::uint8_t*>(pixels);
  // The usual row lives whole, and its depths need not be clamped.
  if (~mask >> (32 - count) == 0 && std::min(z, last) >= 0 && std::max(z, last) <= most) {
    const auto first = static_cast<std::uint32_t>(z), change = static_cast<std::uint32_t>(step);
    if constexpr (sizeof(Word) == 4)
      return testFourWords<func, writes>(row, depthMask, place, shift, count, first, change);
    return testWords<Word, func, writes>(
        row, depthMask, place, count, [=](int i) { return (first + static_cast<std::uint32_t>(i) * change) >> shift; });
  }
  std::uint32_t passed = 0;
  for (int i = 0; i < count; ++i, z += step)
    if (mask << i >> 31)
      passed |= testWords<Word, func, writes>(
                    row + std::size_t(i) * sizeof(Word), depthMask, place, 1,
                    [=](int) { return static_cast<std::uint32_t>(std::clamp(z, std::int64_t{0}, most)) >> shift; }) >>
                i;
  return passed;
}

template <DepthBits bits>
constexpr auto procs = [] {
  std::array<DepthRowProc, 32> table{};
  const auto fill = [&table]<class Word>(std::size_t first, Word) {
    const auto both = [&]<GLenum func>(std::integral_constant<GLenum, func>) {
      table[first + func - GL_NEVER] = testDepthRow<Word, bits, func, true>;
      table[first + func - GL_NEVER + 8] = testDepthRow<Word, bits, func, false>;
    };
    [&]<std::size_t... i>(std::index_sequence<i...>) { (both(std::integral_constant<GLenum, GL_NEVER + i>()), ...); }
    (std::make_index_sequence<8>());
  };
  fill(0, std::uint16_t());
  fill(16, std::uint32_t());
  return table;
}();

}  // namespace

DepthRowProc depthRowProc(int index, DepthBits bits) {
  return (bits == DepthBits::lower ? procs<DepthBits::lower>
                                   : procs<DepthBits::upper>)[static_cast<std::size_t>(index)];
}
