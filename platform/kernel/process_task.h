#pragma once

#include <cstdint>

namespace machine {

// What only the calling process itself can do, asked in the middle of its call.
struct ProcessTask {
  enum Kind : std::uint32_t {
    none,
    coverPages,    // put shared memory under a range of its addresses, with what stands there
    uncoverPages,  // give the range memory of its own again
    modifyLdt,
  } kind;
  std::uint64_t arguments[3];  // coverPages, uncoverPages: address, bytes, offset in the shared memory
};

}  // namespace machine
