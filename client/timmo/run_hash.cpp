#include "client/timmo/run_hash.h"

#include <immintrin.h>

#include <bit>
#include <cstring>

namespace {

// Products of neighbours, each with a number of its own added, so that no two places can be exchanged. The values are
// summed up by themselves too: a factor may be zero. Eight values at once, in halves where registers are shorter.
struct Sums {
  std::uint32_t keys[8];
  std::uint64_t products[4], values[4];
};
constexpr Sums nothing = {
    {0x3C6EF372, 0x1B873593, 0x4F6CDD1D, 0x2545F491, 0x1F83D9AB, 0x4CF5AD43, 0x68E31DA4, 0x7FEB352D}, {}, {}};
constexpr std::size_t block = 32;  // bytes
constexpr int steps[] = {0x5BD1E995, 0x165667B1, 0x27D4EB2F, 0x61C88647};

void addBlocks(Sums& sums, const std::uint8_t* from, const std::uint8_t* end) {
  struct {
    __m128i keys[2], products[2], values[2];
  } now;
  std::memcpy(&now, &sums, sizeof now);
  const __m128i step = _mm_loadu_si128(reinterpret_cast<const __m128i*>(steps));
  for (; from < end; from += block) {
    for (int half = 0; half < 2; half++) {
      const __m128i words = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from) + half);
      const __m128i factors = _mm_add_epi32(words, now.keys[half]);
      now.products[half] = _mm_add_epi64(now.products[half], _mm_mul_epu32(factors, _mm_srli_epi64(factors, 32)));
      now.values[half] = _mm_add_epi64(now.values[half], words);
      now.keys[half] = _mm_add_epi32(now.keys[half], step);
    }
  }
  std::memcpy(&sums, &now, sizeof now);
}

[[gnu::target("avx2")]] void addLongBlocks(Sums& sums, const std::uint8_t* from, const std::uint8_t* end) {
  struct {
    __m256i keys, products, values;
  } now;
  std::memcpy(&now, &sums, sizeof now);
  const __m256i step = _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(steps)));
  for (; from < end; from += block) {
    const __m256i words = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from));
    const __m256i factors = _mm256_add_epi32(words, now.keys);
    now.products = _mm256_add_epi64(now.products, _mm256_mul_epu32(factors, _mm256_srli_epi64(factors, 32)));
    now.values = _mm256_add_epi64(now.values, words);
    now.keys = _mm256_add_epi32(now.keys, step);
  }
  std::memcpy(&sums, &now, sizeof now);
}

}  // namespace

bool hasLongRegisters() {
  static const bool supported = __builtin_cpu_supports("avx2");
  return supported;
}

std::uint64_t hashRun(std::uint64_t hash, const void* run, std::size_t bytes, bool longRegisters) {
  const auto add = longRegisters ? addLongBlocks : addBlocks;
  const auto* const from = static_cast<const std::uint8_t*>(run);
  const std::size_t whole = bytes / block * block;
  Sums sums = nothing;
  add(sums, from, from + whole);
  if (whole < bytes) {
    std::uint8_t rest[block] = {};
    std::memcpy(rest, from + whole, bytes - whole);
    add(sums, rest, rest + block);
  }
  hash += bytes;  // zeros at the end count too
  const auto mix = [&hash](std::uint64_t sum) { hash = (std::rotl(hash, 29) ^ sum) * 0x9E3779B97F4A7C15; };
  for (const std::uint64_t sum : sums.products) mix(sum);
  for (const std::uint64_t sum : sums.values) mix(sum);
  return hash;
}
