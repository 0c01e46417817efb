// Waiting for the chip. A wait ends when the chip gets there, or with the process when the device is reported gone;
// never on time alone, since a long submission may take as long as it likes.
#pragma once

#include <cassert>

#include "client/core/self_check.h"

// A program that waits with the hardware lock keeps all others and the X server from the chip, for ever if it is
// stopped meanwhile. So it waits before it takes the lock: every wait asks assertMayWait in the checked build. The
// display driver counts no locks: the server has the lock whenever it is awake.
struct LockedWaits {
  unsigned locks = 0;    // that the thread has
  unsigned allowed = 0;  // LockedWait objects
};
inline thread_local LockedWaits lockedWaits;

inline bool holdsHardwareLock() { return lockedWaits.locks; }
inline void assertMayWait() {
  if constexpr (selfChecks)
    assert((!holdsHardwareLock() || lockedWaits.allowed) && "waits for the chip go before the hardware lock");
}

// While it lives the thread may wait with the lock. Beside each one stands why there is no other way.
class LockedWait {
 public:
  LockedWait() { ++lockedWaits.allowed; }
  ~LockedWait() { --lockedWaits.allowed; }
  LockedWait(const LockedWait&) = delete;
  LockedWait& operator=(const LockedWait&) = delete;
};

// Whether a call to the kernel that gave this (negative) error may succeed when it is made again.
bool isWorthRepeating(int error);

class DeviceWait {
 public:
  explicit DeviceWait(int fd) : fd(fd) {}
  ~DeviceWait();
  DeviceWait(const DeviceWait&) = delete;
  DeviceWait& operator=(const DeviceWait&) = delete;
  void round();

 private:
  int fd;
  unsigned rounds = 0;
  long start = 0, slept = 0;  // nanoseconds
};
