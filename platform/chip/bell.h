// What wakes the chip. Stores into mapped registers go without its notice, so a program rings after them. The bell
// lies in memory that programs share, so that this takes no call to the chip's process.
#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <atomic>
#include <cstdint>

namespace chip {

struct Bell {
  std::atomic<std::uint32_t> rings{0}, sleeps{0};
  std::atomic<std::uint32_t> suffices{0};  // no call to the kernel is needed besides: the chip runs and will hear

  void ring() {
    rings.fetch_add(1);
    if (sleeps.load()) syscall(SYS_futex, &rings, FUTEX_WAKE, 1, nullptr, nullptr, 0);
  }
  // Until it rings again after `heard`, or the time is over.
  void wait(std::uint32_t heard, const timespec& limit) {
    sleeps.store(1);
    if (rings.load() == heard) syscall(SYS_futex, &rings, FUTEX_WAIT, heard, &limit, nullptr, 0);
    sleeps.store(0);
  }
};

}  // namespace chip
