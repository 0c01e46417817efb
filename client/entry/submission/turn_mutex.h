// A fair mutex for threads that release it only to take it again at once, like those that draw. A plain one would
// starve the others, and creating a context takes it many times. Threads with a Priority object go before later ones.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "client/core/lock_order.h"

class TurnMutex {
 public:
  // Gives the calling thread priority while it exists.
  class Priority {
   public:
    Priority() { ++priorities; }
    ~Priority() { --priorities; }
    Priority(const Priority&) = delete;
    Priority& operator=(const Priority&) = delete;
  };

  void lock() {
    checkLockOrder(Lock::threads);
    if (!priorities) {
      if (const std::uint32_t others = prioritised_) prioritised_.wait(others);
      return lockInTurn();
    }
    ++prioritised_;
    lockInTurn();
    --prioritised_;
    prioritised_.notify_all();
  }
  void unlock() {
    removeHeldLock(Lock::threads);
    mutex_.unlock();
  }

  // Both are called by the thread that has the mutex.
  bool isWanted() const { return waiting_; }
  void unlockForOthers() {
    const std::uint32_t turns = turns_;
    const bool wanted = isWanted();
    unlock();
    if (wanted) turns_.wait(turns);
  }

 private:
  inline static thread_local int priorities;

  void lockInTurn() {
    addHeldLock(Lock::threads);
    if (mutex_.try_lock()) return;
    ++waiting_;
    mutex_.lock();
    --waiting_;
    ++turns_;
    turns_.notify_all();
  }

  std::mutex mutex_;
  std::atomic<std::uint32_t> waiting_ = 0, turns_ = 0;  // waiting threads; threads that have got it after a wait
  std::atomic<std::uint32_t> prioritised_ = 0;          // waiting threads with priority
};
