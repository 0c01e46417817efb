#include "client/core/lock_order.h"

#include <gtest/gtest.h>

#include <thread>

#include "client/core/fork_safe_mutex.h"

namespace {

TEST(LockOrderDeathTest, IsChecked) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto take = [](Lock lock) { checkLockOrder(lock), addHeldLock(lock); };
  take(Lock::sharedBuffers), take(Lock::threads);
  take(Lock::sharedBuffers);  // the thread has it already
  EXPECT_DEATH(take(Lock::displayLists), "the display list lock is taken under the hardware mutex");
  EXPECT_DEATH(assertMayAskServer(), "a request is sent to the X server under the hardware mutex");
  std::thread([&] { take(Lock::displayLists), removeHeldLock(Lock::displayLists); }).join();
  for (const Lock lock : {Lock::sharedBuffers, Lock::threads, Lock::sharedBuffers}) removeHeldLock(lock);
  assertMayAskServer();

  static ForkSafeMutex first, second;
  const std::lock_guard lock(first);
  EXPECT_DEATH(second.lock(), "the leaf lock is taken under the leaf lock");
}

}  // namespace
