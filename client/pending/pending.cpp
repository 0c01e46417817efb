#include "client/pending/pending.h"

#include <cstdint>

// Where the linker put the stubs; both null once none is left.
extern "C" __attribute__((weak, visibility("hidden"))) const char __start_pending[], __stop_pending[];

bool isPendingRoutine(void (*routine)()) {
  const auto address = reinterpret_cast<uintptr_t>(routine);
  return address >= reinterpret_cast<uintptr_t>(__start_pending) &&
         address < reinterpret_cast<uintptr_t>(__stop_pending);
}
