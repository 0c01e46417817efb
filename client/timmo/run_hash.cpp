#include "client/timmo/run_hash.h"

#include <immintrin.h>

#include <array>
#include <bit>
#include <cstring>

namespace {

// Sums up products of neighbouring values. A different key is added to each value, so that exchanging two of them
// changes the hash. The values are also summed up directly, because a factor may be zero. Each step handles sixteen
// values.
constexpr std::size_t block = 64;  // bytes
constexpr std::uint32_t keys[] = {0x3C6EF372, 0x1B873593, 0x4F6CDD1D, 0x2545F491, 0x1F83D9AB, 0x4CF5AD43,
                                  0x68E31DA4, 0x7FEB352D, 0x5A827999, 0x6ED9EBA1, 0x2F1BBCDC, 0x4A62C1D6,
                                  0x243F6A88, 0x05A308D3, 0x13198A2E, 0x03707344};
constexpr std::uint32_t steps[] = {0x5BD1E995, 0x165667B1, 0x27D4EB2F, 0x61C88647};

struct Sums {
  std::uint64_t products[8], values[8];
};

// The end of a run, padded with zeros.
struct Rest {
  std::uint8_t bytes[block] = {};
  Rest(const std::uint8_t* from, std::size_t count) { std::memcpy(bytes, from, count); }
};

Sums addUp(const std::uint8_t* from, std::size_t bytes) {
  struct {
    __m128i keys, products, values;
  } now[4] = {};
  const auto load = [](const void* place, int part) {
    return _mm_loadu_si128(static_cast<const __m128i*>(place) + part);
  };
  for (int part = 0; part < 4; part++) now[part].keys = load(keys, part);
  const __m128i step = load(steps, 0);
  const auto add = [&](const std::uint8_t* place) {
    for (int part = 0; part < 4; part++) {
      const __m128i words = load(place, part), factors = _mm_add_epi32(words, now[part].keys);
      now[part].products = _mm_add_epi64(now[part].products, _mm_mul_epu32(factors, _mm_srli_epi64(factors, 32)));
      now[part].values = _mm_add_epi64(now[part].values, words);
      now[part].keys = _mm_add_epi32(now[part].keys, step);
    }
  };
  for (; bytes >= block; from += block, bytes -= block) add(from);
  if (bytes) add(Rest(from, bytes).bytes);
  Sums sums;
  for (int part = 0; part < 4; part++) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(sums.products) + part, now[part].products);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(sums.values) + part, now[part].values);
  }
  return sums;
}

// The same with AVX2. Each half has its own variables, or the compiler would keep them in memory.
[[gnu::target("avx2")]] Sums addUpAvx2(const std::uint8_t* from, std::size_t bytes) {
  const auto* const first = reinterpret_cast<const __m256i*>(keys);
  __m256i keys0 = _mm256_loadu_si256(first), keys1 = _mm256_loadu_si256(first + 1);
  __m256i products0 = _mm256_setzero_si256(), products1 = products0, values0 = products0, values1 = products0;
  const __m256i step = _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(steps)));
  const auto add = [&](const std::uint8_t* place) __attribute__((always_inline, target("avx2"))) {
    const __m256i words0 = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(place));
    const __m256i words1 = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(place) + 1);
    const __m256i factors0 = _mm256_add_epi32(words0, keys0), factors1 = _mm256_add_epi32(words1, keys1);
    products0 = _mm256_add_epi64(products0, _mm256_mul_epu32(factors0, _mm256_srli_epi64(factors0, 32)));
    products1 = _mm256_add_epi64(products1, _mm256_mul_epu32(factors1, _mm256_srli_epi64(factors1, 32)));
    values0 = _mm256_add_epi64(values0, words0), values1 = _mm256_add_epi64(values1, words1);
    keys0 = _mm256_add_epi32(keys0, step), keys1 = _mm256_add_epi32(keys1, step);
  };
  for (; bytes >= block; from += block, bytes -= block) add(from);
  if (bytes) add(Rest(from, bytes).bytes);
  Sums sums;
  const __m256i all[] = {products0, products1, values0, values1};
  std::memcpy(&sums, all, sizeof sums);
  return sums;
}

// One factor per sum, so that the multiplications are independent.
constexpr std::array<std::uint64_t, 16> factors = [] {
  std::array<std::uint64_t, 16> numbers{};
  std::uint64_t last = 1;
  for (std::uint64_t& number : numbers) number = (last = last * 0x5851F42D4C957F2D + 0x14057B7EF767814F) | 1;
  return numbers;
}();

}  // namespace

bool hasAvx2() {
  static const bool supported = __builtin_cpu_supports("avx2");
  return supported;
}

std::uint64_t hashRun(std::uint64_t hash, const void* run, std::size_t bytes, bool avx2) {
  const Sums sums = (avx2 ? addUpAvx2 : addUp)(static_cast<const std::uint8_t*>(run), bytes);
  std::uint64_t sum = bytes;  // distinguishes runs that end with zeros
  for (std::size_t i = 0; i < 8; i++) sum += sums.products[i] * factors[i] + sums.values[i] * factors[i + 8];
  return (std::rotl(hash, 29) ^ sum) * 0x9E3779B97F4A7C15;
}
