// What a program with the right to it reaches past the kernel: it opens /dev/mem, maps bus addresses there, and works
// registers and configuration space through this call. Plain stores into mapped registers reach the chip's memory, but
// have only the effects that the chip looks for by itself.
#pragma once

#include <sys/ioctl.h>

#include <cstdint>

namespace machine {

enum class BusOperation : std::uint32_t { readRegister, writeRegister, readConfiguration, writeConfiguration };

struct BusAccess {
  BusOperation operation;
  std::uint32_t address;  // of a register; of configuration space: device | register
  std::uint32_t bytes;    // of configuration space: 1, 2 or 4
  std::uint32_t value;    // written or read
};
constexpr unsigned long busAccess = _IOWR('m', 0x5B, BusAccess);

}  // namespace machine
