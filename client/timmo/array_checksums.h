// Checksums of array draws. Replay hashes all values of a draw and does nothing else, so this should run at memory
// speed. Packed arrays are read in place, others are copied to the stack.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <type_traits>
#include <utility>

#include "client/timmo/array_elements.h"
#include "client/timmo/run_hash.h"

constexpr GLsizei partVertices = 256;  // vertices per checksum

// Array element of a vertex of the draw.
struct FromFirst {
  GLint first;
  std::int64_t operator()(GLsizei i) const { return std::int64_t{first} + i; }
};
template <class Type>
struct FromList {
  const Type* list;
  std::int64_t operator()(GLsizei i) const { return std::int64_t{list[i]}; }
};
template <class Type>
FromList(const Type*) -> FromList<Type>;

template <std::uint32_t format, class Index>
std::uint64_t hashElements(std::uint64_t hash, const TimmoElements<format>& elements, GLsizei count, Index index) {
  elements.eachArray([&]<class Value, std::size_t values>(const ElementSource& array) {
    constexpr std::size_t bytes = 4 * values;
    if (std::is_same_v<Index, FromFirst> && std::is_same_v<Value, float> && array.stride == bytes) {
      hash = hashRun(hash, array[index(0)], bytes * static_cast<std::size_t>(count));
      return;
    }
    float copy[partVertices * values], *out = copy;
    for (GLsizei i = 0; i < count; i++, out += values) {
      Value element[values];
      std::memcpy(element, array[index(i)], sizeof element);
      std::copy_n(element, values, out);
    }
    hash = hashRun(hash, copy, bytes * static_cast<std::size_t>(count));
  });
  return hash;
}

// Eight indices, in two registers.
struct EightIndices {
  __m128i first, second;

  static __m128i load(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
  explicit EightIndices(const GLuint* list) : first(load(list)), second(load(list + 4)) {}
  explicit EightIndices(const GLushort* list) : EightIndices(load(list)) {}
  explicit EightIndices(const GLubyte* list)
      : EightIndices(_mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(list)), _mm_setzero_si128())) {}

 private:
  explicit EightIndices(__m128i shorts)
      : first(_mm_unpacklo_epi16(shorts, _mm_setzero_si128())),
        second(_mm_unpackhi_epi16(shorts, _mm_setzero_si128())) {}
};

// Minimum and maximum of the indices. Distances from the first index saturate at 16 bits: a long range is still
// recognised as one.
template <class Type>
std::pair<std::int64_t, std::int64_t> rangeOf(const Type* list, GLsizei count) {
  const std::int64_t start = list[0];
  const __m128i origin = _mm_set1_epi32(static_cast<int>(list[0]));
  __m128i lows = _mm_setzero_si128(), highs = lows;
  GLsizei done = 0;
  for (; done + 8 <= count; done += 8) {
    const EightIndices now(list + done);
    const __m128i distances = _mm_packs_epi32(_mm_sub_epi32(now.first, origin), _mm_sub_epi32(now.second, origin));
    lows = _mm_min_epi16(lows, distances);
    highs = _mm_max_epi16(highs, distances);
  }
  std::int16_t ends[16];
  _mm_storeu_si128(reinterpret_cast<__m128i*>(ends), lows);
  _mm_storeu_si128(reinterpret_cast<__m128i*>(ends + 8), highs);
  std::int64_t low = start + *std::min_element(ends, ends + 8), high = start + *std::max_element(ends + 8, ends + 16);
  for (; done < count; done++)
    low = std::min<std::int64_t>(low, list[done]), high = std::max<std::int64_t>(high, list[done]);
  return {low, high};
}

// Checksum of a part of a draw, with up to partVertices vertices.
template <std::uint32_t format>
std::uint32_t partChecksum(const TimmoElements<format>& elements, GLsizei done, GLsizei part, FromFirst index) {
  const std::uint64_t hash = hashElements(1, elements, part, FromFirst{index.first + done});
  return callChecksum(static_cast<std::uint32_t>(hash >> 32));
}

// Indices mostly refer to neighbouring elements, several times each. The whole range is then hashed once, sequentially,
// including elements that are not used. Reading those is safe if the range is no longer than a page: it touches at most
// two pages, and both have an element that is used.
template <std::uint32_t format, class Type>
std::uint32_t partChecksum(const TimmoElements<format>& elements, GLsizei done, GLsizei part, FromList<Type> index) {
  constexpr std::int64_t page = 4096;
  const FromList<Type> from{index.list + done};
  const auto [low, high] = rangeOf(from.list, part);
  const std::int64_t count = high - low + 1;
  std::uint64_t hash = 2;
  if (low >= 0 && high < INT32_MAX && count <= part && count * elements.longestStride() <= page) {
    hash = hashRun(hash, from.list, sizeof(Type) * static_cast<std::size_t>(part));
    hash = hashElements(hash, elements, static_cast<GLsizei>(count), FromFirst{static_cast<GLint>(low)});
  } else {
    hash = hashElements(hash, elements, part, from);
  }
  return callChecksum(static_cast<std::uint32_t>(hash >> 32));
}
