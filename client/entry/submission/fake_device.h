// A device file for tests: ioctls go to a function of the test, mappings to a file in memory.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <functional>
#include <stdexcept>

class FakeDevice {
 public:
  // Handles an ioctl; returns 0 or a negated errno.
  std::function<int(std::uint32_t number, void* record)> answer = [](std::uint32_t, void*) { return 0; };
  int calls = 0;
  const int fd;

  explicit FakeDevice(std::size_t size = 0) : fd(memfd_create("device", 0)), size(size) {
    if (fd < 0 || ftruncate(fd, static_cast<off_t>(size))) throw std::runtime_error("no memory file");
    if (size) memory = static_cast<std::uint8_t*>(mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    current = this;
  }
  ~FakeDevice() {
    current = nullptr;
    if (memory) munmap(memory, size);
    close(fd);
  }
  FakeDevice(const FakeDevice&) = delete;

  template <class Record>
  Record* at(std::size_t offset) {
    return reinterpret_cast<Record*>(memory + offset);
  }

  static inline FakeDevice* current = nullptr;

 private:
  std::size_t size;
  std::uint8_t* memory = nullptr;
};
