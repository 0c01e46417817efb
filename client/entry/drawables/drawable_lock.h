// The second lock word of the shared page. The X server holds it while it changes windows, clients while they read the
// changes. It is never held across an X request.
#pragma once

#include <sched.h>

#include <cstdint>

#include "client/core/lock_order.h"

class DrawableLock {
 public:
  // `id`: the client's id, which tells the server whose lock it is if the client dies.
  DrawableLock(volatile std::uint32_t* word, std::uint32_t id) : word_(word), id_(id) {}

  void take() {
    checkLockOrder(Lock::drawable);
    for (std::uint32_t free = 0;
         !__atomic_compare_exchange_n(word_, &free, id_, false, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED); free = 0)
      while (__atomic_load_n(word_, __ATOMIC_RELAXED)) sched_yield();
    addHeldLock(Lock::drawable);
  }
  // Only called by the thread that took it: the word does not distinguish the threads of a client. A client that was
  // stopped may have lost the lock, and another one may hold it now.
  void release() {
    std::uint32_t mine = id_;
    __atomic_compare_exchange_n(word_, &mine, 0, false, __ATOMIC_RELEASE, __ATOMIC_RELAXED);
    removeHeldLock(Lock::drawable);
  }

 private:
  volatile std::uint32_t* word_;
  std::uint32_t id_;
};
