#include "client/entry/submission/device_wait.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Waits for a simulated chip that takes this long. Returns the duration of the wait.
Clock::duration waitFor(Clock::duration chip) {
  const Clock::time_point start = Clock::now();
  {
    DeviceWait wait(-1);
    do wait.round();
    while (Clock::now() - start < chip);
  }
  return Clock::now() - start;
}

TEST(DeviceWaits, AreShortAgainSoonAfterLongOnes) {
  Clock::duration minimum = milliseconds(100);
  for (int tries = 0; tries < 3; ++tries) {
    for (int i = 0; i < 4; ++i) waitFor(milliseconds(10));
    waitFor({});  // starts with a long sleep, as the last waits were long
    minimum = std::min(minimum, waitFor({}));
  }
  EXPECT_LT(minimum, milliseconds(2));
}

// Fails if the checked build does not enable the self-checks.
TEST(DeviceWaitsDeathTest, EndTheProgramUnderTheHardwareLock) {
  lockedWaits.locks = 1;
  EXPECT_DEATH(assertMayWait(), "waits for the chip go before the hardware lock");
  {
    const LockedWait allowed;
    assertMayWait();
  }
  lockedWaits.locks = 0;
  assertMayWait();
}

}  // namespace
