// Do other contexts share the context's objects? Then they may change and delete them, and the hardware lock guards
// what reads them. Another thread can begin to share in the middle of a call that took no lock because there was no
// sharing yet: it waits until that is done with the objects.
#pragma once

#include <cstdint>

// With the compiler's own atomic operations: every file of the driver includes this, and <atomic> takes as long to
// compile as all records of the context.
class ObjectSharing {
 public:
  operator bool() const { return __atomic_load_n(&shared_, __ATOMIC_ACQUIRE); }

  // The context's own thread begins to look at objects without a lock. False: others share them. Calls nest.
  bool beginAlone() {
    if (*this) return false;
    const std::uint32_t looks = __atomic_load_n(&looks_, __ATOMIC_RELAXED);
    __atomic_store_n(&looks_, looks + 1, __ATOMIC_RELAXED);
    __atomic_signal_fence(__ATOMIC_SEQ_CST);  // the other thread has the barrier for both
    if (looks || !__atomic_load_n(&wanted_, __ATOMIC_RELAXED)) return true;
    endAlone();
    awaitShared();
    return false;
  }
  void endAlone() { __atomic_store_n(&looks_, __atomic_load_n(&looks_, __ATOMIC_RELAXED) - 1, __ATOMIC_RELEASE); }

  // From another thread, too; not with a lock that the context's owner might wait for while it looks at objects.
  void share();

 private:
  void awaitShared() const;

  bool shared_ = false, wanted_ = false;
  std::uint32_t looks_ = 0;
};
