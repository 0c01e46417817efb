// Replaces the kernel module in tests of the display driver, in the test's own process: it allocates the chip's memory
// and an AGP aperture, and receives all calls as long as it lives. The command ring is the real one.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "abi/hw_caps.h"
#include "abi/ioctl_records.h"
#include "abi/word.h"
#include "display/testing/test_mainboard.h"

class KernelDouble {
 public:
  explicit KernelDouble(Machine& machine);
  ~KernelDouble();
  static KernelDouble* current;

  struct Buffer {
    std::uint32_t kind, offset;
    std::size_t size;
  };
  Word allocate(std::uint32_t kind, Word size, std::uint32_t* offset);
  void* map(Word handle);

  Machine& machine;
  static constexpr std::uint32_t agpBase = 0xC0000000;
  chip::FreshMemory agpMemory;
  std::uint32_t agpUsed = 4096;
  std::map<Word, Buffer> buffers;
  std::map<Word, std::vector<std::uint64_t>> shared;
  Word lastHandle = 0;
  MemoryManagerRecord memory{};
  std::uint32_t videoUsed = 0;
  std::uint32_t contexts = 0;
  bool open = false;

  // Tests can change these.
  std::string name = "mirvo";
  int patch = 4;
  Word pageSize = 4096, boardCode = 0x88000064;
  HwCapsRecord caps{};
};
