// Waits for the chip. A wait ends when the chip gets there, or ends the process if the device is reported gone. There
// is no timeout, since a submission may take any time.
#pragma once

#include <cassert>

#include "client/core/self_check.h"

// A wait under the hardware lock keeps all other programs and the X server from the chip, for ever if this program is
// stopped meanwhile. So waits come before the lock, which assertMayWait verifies in the checked build. The display
// driver does not count locks: the server has the lock whenever it is awake.
struct LockedWaits {
  unsigned locks = 0;    // held by the thread
  unsigned allowed = 0;  // LockedWait objects
};
inline thread_local LockedWaits lockedWaits;

inline bool holdsHardwareLock() { return lockedWaits.locks; }
inline void assertMayWait() {
  if constexpr (selfChecks)
    assert((!holdsHardwareLock() || lockedWaits.allowed) && "waits for the chip go before the hardware lock");
}

// Allows the thread to wait under the lock while it exists. The object's name says why that is necessary.
class LockedWait {
 public:
  LockedWait() { ++lockedWaits.allowed; }
  ~LockedWait() { --lockedWaits.allowed; }
  LockedWait(const LockedWait&) = delete;
  LockedWait& operator=(const LockedWait&) = delete;
};

// May an ioctl that failed with this (negative) error succeed if it is repeated?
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
