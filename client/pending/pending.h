// What is not built yet has a weak stub in the section `pending`, which fails as its caller can handle. The real
// routine takes its place when it is linked.
#pragma once

#define PENDING __attribute__((weak, section("pending")))

// Is this routine a stub? What stands behind one must not be offered to programs.
bool isPendingRoutine(void (*routine)());

template <class Routine>
bool isPending(Routine* routine) {
  return isPendingRoutine(reinterpret_cast<void (*)()>(routine));
}
