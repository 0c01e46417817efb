// A list that other cores will read. Items are stored past the cache (non-temporal stores): to fetch back cache lines
// that other cores have read takes longer than all other work for a vertex. The class Workers issues the fences that
// make them visible. With a single core, ordinary stores are faster.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

#include "platform/chip/workers.h"

namespace chip {

template <class Item>
class StreamedList {
  static_assert(std::is_trivially_copyable_v<Item> && sizeof(Item) % 4 == 0);

 public:
  StreamedList() = default;
  StreamedList(StreamedList&& other) noexcept { swap(other); }
  StreamedList& operator=(StreamedList&& other) noexcept {
    swap(other);
    return *this;
  }
  ~StreamedList() { std::free(items); }

  void push_back(const Item& item) { append(&item, 1); }
  void append(const Item* from, std::size_t number) {
    if (count + number > room) grow(number);
    stream(items + count, from, number * sizeof(Item));
    count += number;
  }
  void clear() { count = 0; }
  void swap(StreamedList& other) noexcept {
    std::swap(items, other.items);
    std::swap(count, other.count);
    std::swap(room, other.room);
  }

  bool empty() const { return count == 0; }
  std::size_t size() const { return count; }
  const Item* data() const { return items; }
  const Item* begin() const { return items; }
  const Item* end() const { return items + count; }
  const Item& operator[](std::size_t i) const { return items[i]; }

 private:
  void grow(std::size_t number) {
    room = std::max({2 * room, count + number, 1024 / sizeof(Item)});
    void* const moved = std::realloc(static_cast<void*>(items), room * sizeof(Item));
    if (!moved) throw std::bad_alloc();
    items = static_cast<Item*>(moved);
  }

  static void stream(void* to, const void* from, std::size_t bytes) {
    if (oneCore) {
      std::memcpy(to, from, bytes);
      return;
    }
    auto* out = static_cast<char*>(to);
    auto* in = static_cast<const char*>(from);
    if constexpr (sizeof(Item) % 16 == 0) {
      for (std::size_t i = 0; i < bytes; i += 16)
        _mm_stream_si128(reinterpret_cast<__m128i*>(out + i),
                         _mm_loadu_si128(reinterpret_cast<const __m128i*>(in + i)));
    } else {
      std::size_t i = 0;
      for (; i + 8 <= bytes; i += 8) {
        long long word;
        std::memcpy(&word, in + i, 8);
        _mm_stream_si64(reinterpret_cast<long long*>(out + i), word);
      }
      if (i == bytes) return;
      int word;
      std::memcpy(&word, in + i, 4);
      _mm_stream_si32(reinterpret_cast<int*>(out + i), word);
    }
  }

  Item* items = nullptr;
  std::size_t count = 0, room = 0;
};

}  // namespace chip
