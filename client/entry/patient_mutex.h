// A mutex for threads that let go of it only to take it again at once. A plain one gives those who wait for it hardly a
// turn. Here whoever waited too long goes before all who come later; until then the quickest has it, which costs least.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>

class PatientMutex {
 public:
  void lock() {
    if (mutex_.try_lock()) {
      if (!impatient_.load(std::memory_order_relaxed)) return;
      mutex_.unlock();
    }
    if (const std::uint32_t others = impatient_) impatient_.wait(others);
    if (mutex_.try_lock_for(patience)) return;
    ++impatient_;
    mutex_.lock();
    --impatient_;
    impatient_.notify_all();
  }
  void unlock() { mutex_.unlock(); }

 private:
  static constexpr std::chrono::microseconds patience{250};

  std::timed_mutex mutex_;
  std::atomic<std::uint32_t> impatient_ = 0;
};
