#include <gtest/gtest.h>

#include <thread>

#include "client/context/entry/locks.h"
#include "client/entry/screens/screen.h"

namespace {

struct Locks : testing::Test {
  Sarea page{};
  DRIUtilScreen util{};
  ScreenPrivate screen{};
  Locks() {
    util.sarea = &page;
    util.fd = -1;
    screen.util = &util;
    page.hardwareLock = 7;  // its last holder takes the lock without the kernel
  }
};

TEST_F(Locks, NestedLocksOnlyIncrementTheCount) {
  EXPECT_EQ(tnxX11HWLock(&screen, 7, nullptr), 0);
  EXPECT_EQ(page.hardwareLock, 7 | hardwareLockHeld);
  EXPECT_EQ(tnxX11HWLock(&screen, 9, nullptr), 0);
  tnxX11HWUnlock(&screen, 9);
  EXPECT_EQ(page.hardwareLock, 7 | hardwareLockHeld);
  tnxX11HWUnlock(&screen, 7);
  EXPECT_EQ(page.hardwareLock, 7u);
}

TEST_F(Locks, ThreadsOfOneProcessExcludeEachOther) {
  int shared = 0;
  const auto count = [&] {
    for (int i = 0; i < 2000; ++i) {
      tnxX11HWLock(&screen, 7, nullptr);
      const int seen = shared;
      std::this_thread::yield();
      shared = seen + 1;
      tnxX11HWUnlock(&screen, 7);
    }
  };
  std::thread other(count);
  count();
  other.join();
  EXPECT_EQ(shared, 4000);
}

// Without turns, the thread that releases the mutex would mostly be the next one to get it.
TEST_F(Locks, WaitingThreadsGetTheirTurn) {
  TurnMutex& mutex = screen.lock.mutex;
  int turns = 0;
  mutex.lock();
  for (int i = 0; i < 200; ++i) {
    std::thread other([&] {
      mutex.lock();
      ++turns;
      mutex.unlock();
    });
    while (!mutex.isWanted()) std::this_thread::yield();
    mutex.unlockForOthers();
    mutex.lock();
    EXPECT_EQ(turns, i + 1);
    other.join();
  }
  mutex.unlock();
}

TEST_F(Locks, MisuseChangesNothing) {
  testing::internal::CaptureStderr();
  tnxX11HWUnlock(&screen, 7);
  tnxX11HWLock(&screen, 7, nullptr);
  std::thread([this] { tnxX11HWUnlock(&screen, 7); }).join();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "mirvo: attempt to unlock drm lock, but its not locked\n"
            "mirvo: attempt to unlock drm lock, but caller is not owner\n");
  EXPECT_EQ(page.hardwareLock, 7 | hardwareLockHeld);
  tnxX11HWUnlock(&screen, 7);
}

}  // namespace
