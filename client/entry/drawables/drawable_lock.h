// The second lock word of the shared page: the X server takes it while it changes windows, clients while they read what
// has become of them. Never held across an X request.
#pragma once

#include <sched.h>

#include <cstdint>

class DrawableLock {
 public:
  // `id` is the client's; the word must tell the server who holds it, should the client die.
  DrawableLock(volatile std::uint32_t* word, std::uint32_t id) : word_(word), id_(id) {}

  void take() {
    for (std::uint32_t free = 0;
         !__atomic_compare_exchange_n(word_, &free, id_, false, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED); free = 0)
      while (__atomic_load_n(word_, __ATOMIC_RELAXED)) sched_yield();
  }
  // Only for the thread that took it: the word cannot tell one thread of a client from another. A client that was
  // stopped has lost it, and another one may hold it now.
  void release() {
    std::uint32_t mine = id_;
    __atomic_compare_exchange_n(word_, &mine, 0, false, __ATOMIC_RELEASE, __ATOMIC_RELAXED);
  }

 private:
  volatile std::uint32_t* word_;
  std::uint32_t id_;
};
