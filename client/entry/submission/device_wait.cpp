#include "client/entry/submission/device_wait.h"

#include <time.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "client/entry/submission/kernel_interface.h"

bool isWorthRepeating(int error) { return error == -EINTR || error == -EAGAIN || error == -EBUSY; }

namespace {

// Sleep times of the thread's last waits. Frames take similar times, so a wait starts with one long sleep, 3/4 of the
// shortest of these: each poll of the chip costs some microseconds. If that sleep was enough, the chip may have been
// ready long before: 0 is stored, so that the next waits measure again.
constexpr unsigned remembered = 4;
thread_local long before[remembered];
thread_local unsigned latest;

}  // namespace

DeviceWait::~DeviceWait() {
  if (start || slept) before[latest++ % remembered] = rounds > 1 ? slept : 0;
}

void DeviceWait::round() {
  assertMayWait();
  constexpr long spinning = 20000;  // nanoseconds: some waits are over at once
  constexpr unsigned roundsPerQuestion = 64;
  const long expected = *std::min_element(before, before + remembered);
  if (!slept && expected < 10 * spinning) {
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
  // Sleeps instead of yielding: on a busy computer a thread that yields waits until all others have run, while one that
  // sleeps is woken in time.
  const timespec shortly{
      0, slept ? std::clamp(slept / 8, 50000L, 1000000L) : std::clamp(expected / 4 * 3, 50000L, 8000000L)};
  slept += shortly.tv_nsec;
  nanosleep(&shortly, nullptr);
}
