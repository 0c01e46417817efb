#include "client/context/state/object_sharing.h"

#include <linux/membarrier.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <thread>

// A memory barrier in all threads of the process: afterwards, each sees what the others have stored. Registers with
// each call, because a forked child has to register again.
static void synchronizeThreads() {
  if (!syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0) &&
      !syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0))
    return;
  std::this_thread::sleep_for(std::chrono::milliseconds(1));  // an older kernel: by then all stores are visible
}

void ObjectSharing::share() {
  if (*this) return;
  __atomic_store_n(&wanted_, true, __ATOMIC_SEQ_CST);
  synchronizeThreads();
  while (__atomic_load_n(&looks_, __ATOMIC_ACQUIRE)) std::this_thread::yield();
  __atomic_store_n(&shared_, true, __ATOMIC_SEQ_CST);
}

std::uint32_t ObjectSharing::pause() {
  const std::uint32_t looks = __atomic_load_n(&looks_, __ATOMIC_RELAXED);
  if (!(looks & locked)) __atomic_store_n(&looks_, 0, __ATOMIC_RELEASE);
  return looks;
}

bool ObjectSharing::resume(std::uint32_t looks) {
  if (!looks || looks & locked) return false;
  if (beginAlone()) {
    __atomic_store_n(&looks_, looks, __ATOMIC_RELAXED);
    return false;
  }
  __atomic_store_n(&looks_, looks | locked, __ATOMIC_RELAXED);
  return true;
}

void ObjectSharing::awaitShared() const {
  while (!*this) std::this_thread::yield();
}
