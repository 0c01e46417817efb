// Do other contexts share the context's objects? Then they may change and delete them, and the hardware lock guards
// what reads them. Another thread can begin to share in the middle of a call that took no lock because there was no
// sharing yet: it waits until that is done with the objects.
#pragma once

#include <atomic>
#include <cstdint>

class ObjectSharing {
 public:
  operator bool() const { return shared_.load(std::memory_order_acquire); }

  // The context's own thread begins to look at objects without a lock. False: others share them. Calls nest.
  bool beginAlone() {
    if (*this) return false;
    const std::uint32_t looks = looks_.load(std::memory_order_relaxed);
    looks_.store(looks + 1, std::memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst);  // the other thread has the barrier for both
    if (looks || !wanted_.load(std::memory_order_relaxed)) return true;
    endAlone();
    awaitShared();
    return false;
  }
  void endAlone() { looks_.store(looks_.load(std::memory_order_relaxed) - 1, std::memory_order_release); }

  // From another thread, too; not with a lock that the context's owner might wait for while it looks at objects.
  void share();

 private:
  void awaitShared() const;

  std::atomic<bool> shared_ = false, wanted_ = false;
  std::atomic<std::uint32_t> looks_ = 0;
};
