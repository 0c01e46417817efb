#include "client/swrast/depth_rows.h"

#include <algorithm>
#include <array>

#include "client/swrast/depth_range.h"
#include "client/swrast/depth_tests.h"
#include "client/swrast/four_words.h"

namespace {

// Bit of each fragment in a mask word.
constexpr auto fragmentBits = [] {
  std::array<std::uint32_t, 32> bits;
  for (std::size_t i = 0; i < bits.size(); ++i) bits[i] = 0x80000000u >> i;
  return bits;
}();

// Tests `count` pixels against the depths that `depthAt(i)` returns, and returns a mask of those that pass. Without
// branches, so that the compiler can vectorise it.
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

typedef std::uint32_t Four __attribute__((vector_size(16)));
typedef std::uint64_t Two __attribute__((vector_size(16)));
constexpr std::uint32_t lanes[] = {~0u, ~0u, ~0u, ~0u, 0, 0, 0, 0};

// The same for rows of 32-bit words without discarded fragments. Depths are compared in their position within the word.
template <GLenum func, bool writes>
class WordRows {
 public:
  // The step and the first depth have the depth in the upper 32 bits and its fraction in the lower ones.
  WordRows(std::uint32_t depthMask, int toPlace, std::uint64_t step)
      : mask_(Four{} + depthMask),
        steps_{{0, step}, {2 * step, 3 * step}},
        fourSteps_(Two{} + 4 * step),
        toPlace_(_mm_cvtsi32_si128(toPlace)) {}

  std::uint32_t test(std::uint8_t* pixels, int count, int room, std::uint64_t first) const {
    Two left = steps_[0] + first, right = steps_[1] + first;
    std::uint32_t passed = 0;
    for (int i = 0; i < count; i += 4, pixels += 16, left += fourSteps_, right += fourSteps_) {
      const __m128 z =
          _mm_shuffle_ps(reinterpret_cast<__m128>(left), reinterpret_cast<__m128>(right), _MM_SHUFFLE(3, 1, 3, 1));
      const Four old = reinterpret_cast<Four>(loadFirst(pixels, room - i)), stored = old & mask_;
      const Four depth = reinterpret_cast<Four>(_mm_srl_epi32(_mm_castps_si128(z), toPlace_)) & mask_;
      Four ours;
      std::memcpy(&ours, lanes + 4 - std::min(count - i, 4), sizeof ours);
      const Four passes = reinterpret_cast<Four>(passesDepth<func>(depth, stored)) & ours;
      if constexpr (writes) storeFirst(pixels, reinterpret_cast<__m128i>(old ^ ((stored ^ depth) & passes)), room - i);
      // The first fragment is the highest bit of a mask word.
      const __m128i reversed = _mm_shuffle_epi32(reinterpret_cast<__m128i>(passes), _MM_SHUFFLE(0, 1, 2, 3));
      passed |= static_cast<std::uint32_t>(_mm_movemask_ps(_mm_castsi128_ps(reversed))) << (28 - i);
    }
    return passed;
  }

 private:
  Four mask_;
  Two steps_[2], fourSteps_;
  __m128i toPlace_;
};

template <class Word, DepthBits bits, GLenum func, bool writes>
void testDepthRows(const DepthBufferRecord* record, DepthRow* rows, int rowCount, std::int64_t step) {
  const bool shares = record->bits == 24;
  const int place = shares && bits == DepthBits::upper ? 8 : 0, shift = depthShift(record->bits);
  const std::uint32_t depthMask = shares ? 0xFFFFFFu << place : ~0u;
  const std::int64_t maximum = record->scale;
  constexpr int toHalf = 32 - depthFraction;
  const WordRows<func, writes> words(depthMask, shift - place, static_cast<std::uint64_t>(step) << toHalf);
  for (DepthRow* row = rows; row < rows + rowCount; ++row) {
    const int count = row->count;
    std::int64_t z = row->z;
    const std::int64_t last = z + (count - 1) * step;
    // The usual row has no discarded fragments, and its depths need no clamping.
    if (~row->mask >> (32 - count) == 0 && std::min(z, last) >= 0 && std::max(z, last) >> depthFraction <= maximum) {
      if constexpr (sizeof(Word) == 4)
        row->mask = words.test(row->pixels, count, row->room, static_cast<std::uint64_t>(z) << toHalf);
      else
        row->mask = testWords<Word, func, writes>(row->pixels, depthMask, place, count, [=](int i) {
          return static_cast<std::uint32_t>(static_cast<std::uint64_t>(z + i * step) >> depthFraction) >> shift;
        });
      continue;
    }
    std::uint32_t passed = 0;
    for (int i = 0; i < count; ++i, z += step)
      if (row->mask << i >> 31)
        passed |=
            testWords<Word, func, writes>(
                row->pixels + std::size_t(i) * sizeof(Word), depthMask, place, 1,
                [=](int) {
                  return static_cast<std::uint32_t>(std::clamp(z >> depthFraction, std::int64_t{0}, maximum)) >> shift;
                }) >>
            i;
    row->mask = passed;
  }
}

template <DepthBits bits>
constexpr auto procs = [] {
  std::array<DepthRowsProc, 32> table{};
  const auto fill = [&table]<class Word>(std::size_t first, Word) {
    const auto both = [&]<GLenum func>(std::integral_constant<GLenum, func>) {
      table[first + func - GL_NEVER] = testDepthRows<Word, bits, func, true>;
      table[first + func - GL_NEVER + 8] = testDepthRows<Word, bits, func, false>;
    };
    [&]<std::size_t... i>(std::index_sequence<i...>) { (both(std::integral_constant<GLenum, GL_NEVER + i>()), ...); }
    (std::make_index_sequence<8>());
  };
  fill(0, std::uint16_t());
  fill(16, std::uint32_t());
  return table;
}();

}  // namespace

DepthRowsProc depthRowsProc(int index, DepthBits bits) {
  return (bits == DepthBits::lower ? procs<DepthBits::lower>
                                   : procs<DepthBits::upper>)[static_cast<std::size_t>(index)];
}
