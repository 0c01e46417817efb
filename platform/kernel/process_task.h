#pragma once

#include <cstdint>

namespace machine {

// Tasks that only the calling process itself can perform, in the middle of its call.
struct ProcessTask {
  enum Kind : std::uint32_t {
    none,
    sharePages,    // replace a range of its pages by shared memory with the same content
    unsharePages,  // replace the range by private memory again
    modifyLdt,
  } kind;
  std::uint64_t arguments[3];  // sharePages, unsharePages: address, bytes, offset in the shared memory
};

}  // namespace machine
