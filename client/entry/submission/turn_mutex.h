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
      return mutex_.lock();
    }
    ++hurried_;
    mutex_.lock();
    --hurried_;
    hurried_.notify_all();
  }
  void unlock() { mutex_.unlock(); }

 private:
  inline static thread_local int hurries;

  std::mutex mutex_;
  std::atomic<std::uint32_t> hurried_ = 0;  // threads in a hurry that wait
};
