// Whether the routine behind a GL function is the real one. Stubs lie in a section of their own; what they would refuse
// is not offered in the extension string and not accepted by glEnable either.
#pragma once

#include <cstdint>

extern "C" {
// Made by the linker; absent once no stub is left.
extern const char __start_pending[] __attribute__((weak, visibility("hidden")));
extern const char __stop_pending[] __attribute__((weak, visibility("hidden")));
}

template <class Routine>
inline bool isBuilt(Routine* routine) {
  const auto address = reinterpret_cast<std::uintptr_t>(routine);
  return address < reinterpret_cast<std::uintptr_t>(__start_pending) ||
         address >= reinterpret_cast<std::uintptr_t>(__stop_pending);
}
