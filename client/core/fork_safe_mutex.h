// A mutex that other threads do not hold while the process forks: the child, in which only the forking thread goes on,
// finds it free and what it guards whole. Only for work that waits for nothing else meanwhile.
#pragma once

#include <pthread.h>

#include <atomic>
#include <mutex>

class [[gnu::visibility("hidden")]] ForkSafeMutex : public std::mutex {
 public:
  ForkSafeMutex() {
    next_ = newest.load();
    while (!newest.compare_exchange_weak(next_, this)) continue;
    if (!next_) pthread_atfork(lockAll, unlockAll, unlockAll);
  }

 private:
  static void lockAll() {
    held = newest;  // others may be made before the end of the fork
    for (ForkSafeMutex* mutex = held; mutex; mutex = mutex->next_) mutex->lock();
  }
  static void unlockAll() {
    for (ForkSafeMutex* mutex = held; mutex; mutex = mutex->next_) mutex->unlock();
  }

  inline static std::atomic<ForkSafeMutex*> newest = nullptr;
  inline static ForkSafeMutex* held;  // the newest that is held for the fork
  ForkSafeMutex* next_;
};
