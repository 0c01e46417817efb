#include "client/entry/device_wait.h"

#include <time.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <utility>

#include "client/entry/kernel_interface.h"

bool isWorthRepeating(int error) { return error == -EINTR || error == -EAGAIN || error == -EBUSY; }

namespace {

// How long the thread's last two waits have slept. Frames are alike, and half of what both have lasted is slept at once.
thread_local long before[2];

}  // namespace

DeviceWait::~DeviceWait() {
  if (start) before[1] = std::exchange(before[0], slept);
}

void DeviceWait::round() {
  constexpr long spinning = 20000;  // nanoseconds: some waits are over at once
  constexpr unsigned roundsPerQuestion = 64;
  if (!slept) {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    const long time = now.tv_sec * 1000000000 + now.tv_nsec;
    if (!start) start = time;
    if (time - start < spinning) {
      __builtin_ia32_pause();
      return;
    }
  }
  rounds++;
  if (rounds % roundsPerQuestion == 0) {
    const int error = tarnex_FlushCache(fd);
    if (error && !isWorthRepeating(error)) exit(error);
  }
  // Who yields on a busy computer waits until all others have had their turn; a sleeper comes back at once. Each sleep
  // costs the processor some microseconds, so a long wait looks less often.
  const long expected = slept ? slept / 8 : std::min(before[0], before[1]) / 2;
  const timespec shortly{0, std::clamp(expected, 50000L, slept ? 1000000L : 4000000L)};
  slept += shortly.tv_nsec;
  nanosleep(&shortly, nullptr);
}
