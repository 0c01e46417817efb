// A mutex for threads that let go of it only to take it again at once, as those that draw. A plain one gives others
// hardly a turn, and making a context takes it many times. A thread in a hurry goes before all who come after it.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

class TurnMutex {
 public:
  // The calling thread is in a hurry.
  class Hurry {
   public:
    Hurry() { ++hurries; }
    ~Hurry() { --hurries; }
    Hurry(const Hurry&) = delete;
    Hurry& operator=(const Hurry&) = delete;
  };

  void lock() {
    if (!hurries) {
      if (const std::uint32_t others = hurried_) hurried_.wait(others);
      return lockInTurn();
    }
    ++hurried_;
    lockInTurn();
    --hurried_;
    hurried_.notify_all();
  }
  void unlock() { mutex_.unlock(); }

  // For the thread that has it.
  bool isWanted() const { return waiting_; }
  void unlockForOthers() {
    const std::uint32_t turns = turns_;
    const bool wanted = isWanted();
    unlock();
    if (wanted) turns_.wait(turns);
  }

 private:
  inline static thread_local int hurries;

  void lockInTurn() {
    if (mutex_.try_lock()) return;
    ++waiting_;
    mutex_.lock();
    --waiting_;
    ++turns_;
    turns_.notify_all();
  }

  std::mutex mutex_;
  std::atomic<std::uint32_t> waiting_ = 0, turns_ = 0;  // threads that wait, and those that have waited
  std::atomic<std::uint32_t> hurried_ = 0;              // threads in a hurry that wait
};
