// Zeroed video memory for tests. Unlike with a vector, only the parts that are used take pages and time.
#pragma once

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <new>

namespace chip {

class FreshMemory {
 public:
  explicit FreshMemory(std::size_t size)
      : bytes(static_cast<std::byte*>(std::calloc(1, size)), std::free), length(size) {
    if (!bytes) throw std::bad_alloc();
  }

  std::byte* data() const { return bytes.get(); }
  std::size_t size() const { return length; }
  std::byte* begin() const { return data(); }
  std::byte* end() const { return data() + length; }
  std::byte& operator[](std::size_t at) const { return bytes.get()[at]; }

 private:
  std::unique_ptr<std::byte, void (*)(void*)> bytes;
  std::size_t length;
};

}  // namespace chip
