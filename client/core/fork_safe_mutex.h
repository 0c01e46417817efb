// A mutex that no other thread holds while the process forks: in the child, which only has the forking thread, it is
// free and the data that it guards are consistent. A thread that holds it must not wait for anything else.
#pragma once

#include <pthread.h>

#include <atomic>
#include <mutex>

#include "client/core/lock_order.h"

class [[gnu::visibility("hidden")]] ForkSafeMutex : public std::mutex {
 public:
  ForkSafeMutex() {
    next_ = newest.load();
    while (!newest.compare_exchange_weak(next_, this)) continue;
    if (!next_) pthread_atfork(lockAll, unlockAll, unlockAll);
  }

  void lock() {
    checkLockOrder(Lock::leaf);
    std::mutex::lock();
    addHeldLock(Lock::leaf);
  }
  bool try_lock() {
    const bool taken = std::mutex::try_lock();
    if (taken) addHeldLock(Lock::leaf);
    return taken;
  }
  void unlock() {
    std::mutex::unlock();
    removeHeldLock(Lock::leaf);
  }

 private:
  static void lockAll() {
    held = newest;  // more may be created before the fork ends
    for (ForkSafeMutex* mutex = held; mutex; mutex = mutex->next_) mutex->std::mutex::lock();
  }
  static void unlockAll() {
    for (ForkSafeMutex* mutex = held; mutex; mutex = mutex->next_) mutex->std::mutex::unlock();
  }

  inline static std::atomic<ForkSafeMutex*> newest = nullptr;
  inline static ForkSafeMutex* held;  // the newest that is held for the fork
  ForkSafeMutex* next_;
};
