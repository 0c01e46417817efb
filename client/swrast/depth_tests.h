// Depth tests of single pixels, for every way in which depths lie in memory.
#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>
#include <utility>

#include "client/context/context.h"
#include "client/state/counted_samples.h"
#include "client/swrast/ownership.h"

// Fragments carry their depth as the upper bits of a word; a buffer holds as many of them as it has.
constexpr int depthShift(int bits) { return bits <= 16 ? 16 : bits <= 24 ? 8 : 0; }

template <GLenum func>
constexpr bool passesDepth(std::uint32_t z, std::uint32_t stored) {
  switch (func) {
    case GL_LESS:
      return z < stored;
    case GL_EQUAL:
      return z == stored;
    case GL_LEQUAL:
      return z <= stored;
    case GL_GREATER:
      return z > stored;
    case GL_NOTEQUAL:
      return z != stored;
    case GL_GEQUAL:
      return z >= stored;
    default:
      return func == GL_ALWAYS;
  }
}

inline void countSample(ContextRecord* ctx) {
  std::uint32_t& samples = ctx->objects.queries.sampleCounter;
  if (countsFragments(ctx->attribs.enables.flags) && samples != ~0u) ++samples;
}

// A layout has the Word of a pixel, depthOf(record, word), put(record, word, depth), and what follows a store.
template <class Layout, GLenum func, bool writes>
int testDepth(ContextRecord* ctx, DepthBufferRecord* record, int x, int y, std::uint32_t z) {
  if (func == GL_NEVER || isForeignPixel(drawWindow(ctx), x, y)) return 0;
  z >>= depthShift(record->bits);
  if constexpr (func != GL_ALWAYS || writes) {
    void* const pixel = ctx->chip.depthAddress(ctx, record->surface, x, y);
    typename Layout::Word word;
    std::memcpy(&word, pixel, sizeof word);
    if (!passesDepth<func>(z, Layout::depthOf(record, word))) return 0;
    if constexpr (writes) {
      word = Layout::put(record, word, z);
      std::memcpy(pixel, &word, sizeof word);
      Layout::afterStore(ctx, record, x, y, pixel);
    }
  }
  countSample(ctx);
  return 1;
}

template <class Layout, GLenum func, bool writes>
std::uint32_t testDepthRow(const DepthBufferRecord* record, void* pixels, std::int64_t z, std::int64_t step, int count,
                           std::uint32_t mask) {
  using Word = typename Layout::Word;
  const int shift = depthShift(record->bits);
  const std::int64_t most = record->scale;
  auto* pixel = static_cast<std::uint8_t*>(pixels);
  std::uint32_t passed = 0;
  for (int i = 0; i < count; ++i, z += step, pixel += sizeof(Word)) {
    if (!(mask << i >> 31)) continue;
    const std::uint32_t depth = static_cast<std::uint32_t>(std::clamp(z, std::int64_t{0}, most)) >> shift;
    Word word;
    std::memcpy(&word, pixel, sizeof word);
    if (!passesDepth<func>(depth, Layout::depthOf(record, word))) continue;
    passed |= 0x80000000u >> i;
    if constexpr (writes) {
      word = Layout::put(record, word, depth);
      std::memcpy(pixel, &word, sizeof word);
    }
  }
  return passed;
}

using DepthRowProc = decltype(DepthBufferRecord::testRow);

// By function; 8 further on without writes, 16 further on for the second layout.
template <class Layout16, class Layout32>
constexpr std::array<DepthRowProc, 32> depthRowProcs() {
  std::array<DepthRowProc, 32> table{};
  const auto fill = [&table]<class Layout>(std::size_t first, Layout) {
    const auto both = [&]<GLenum func>(std::integral_constant<GLenum, func>) {
      table[first + func - GL_NEVER] = testDepthRow<Layout, func, true>;
      table[first + func - GL_NEVER + 8] = testDepthRow<Layout, func, false>;
    };
    [&]<std::size_t... i>(std::index_sequence<i...>) { (both(std::integral_constant<GLenum, GL_NEVER + i>()), ...); }
    (std::make_index_sequence<8>());
  };
  fill(0, Layout16());
  fill(16, Layout32());
  return table;
}

template <class Layout>
std::uint32_t fetchDepth(ContextRecord* ctx, DepthBufferRecord* record, int x, int y) {
  if (isForeignPixel(windowOf(ctx, record->surface), x, y)) return 0;
  typename Layout::Word word;
  std::memcpy(&word, ctx->chip.depthAddress(ctx, record->surface, x, y), sizeof word);
  return Layout::depthOf(record, word);
}

using DepthTestProc = int (*)(ContextRecord* ctx, DepthBufferRecord* record, int x, int y, std::uint32_t z);
