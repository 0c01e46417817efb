#include "client/entry/device_wait.h"

#include <time.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "client/entry/kernel_interface.h"

bool isWorthRepeating(int error) { return error == -EINTR || error == -EAGAIN || error == -EBUSY; }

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
  const timespec shortly{0, std::clamp(slept / 8, 50000L, 1000000L)};
  slept += shortly.tv_nsec;
  nanosleep(&shortly, nullptr);
}
