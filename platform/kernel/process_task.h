#pragma once

#include <cstdint>

namespace machine {

// Tasks that only the calling process itself can perform, in the middle of its call.
struct ProcessTask {
  enum Kind : std::uint32_t {
    none,
    coverPages,    // replace a range of its pages by shared memory with the same content
    uncoverPages,  // replace the range by private memory again
    modifyLdt,
  } kind;
  std::uint64_t arguments[3];  // coverPages, uncoverPages: address, bytes, offset in the shared memory
};

}  // namespace machine
