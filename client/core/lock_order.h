// The order in which a thread takes the driver's locks, and the rule that it sends no request to the X server while it
// holds one: see docs/architecture.md. The checked build ends the process if either is broken.
#pragma once

#include "client/core/self_check.h"

enum class Lock : unsigned {
  process,
  sharedBuffers,
  displayLists,
  staging,
  threads,   // mutex of the hardware lock
  hardware,  // its lock word
  drawable,  // lock word
  leaf,      // nothing else is waited for under it
};
inline constexpr const char* lockNames[] = {
    "process lock",   "lock of the shared buffers", "display list lock",  "staging buffer's lock",
    "hardware mutex", "hardware lock word",         "drawable lock word", "leaf lock"};
inline constexpr unsigned lockKinds = sizeof lockNames / sizeof *lockNames;

// How often the calling thread has taken each lock. Those of objects that contexts could share, but do not, are left
// out: no other thread waits for them. `mayAskServer` depends on this in all builds, but in the fast one only on the
// locks before the hardware lock: the others are not counted there.
inline constinit thread_local unsigned heldLocks[lockKinds] = {};
inline constexpr unsigned countedLocks = selfChecks ? lockKinds : static_cast<unsigned>(Lock::threads);

// Null: the thread holds neither `first` nor a later lock.
inline const char* heldLockFrom(Lock first) {
  for (unsigned i = lockKinds; i-- > static_cast<unsigned>(first);)
    if (heldLocks[i]) return lockNames[i];
  return nullptr;
}
inline bool holdsLockBefore(Lock lock) {
  for (unsigned i = 0; i < static_cast<unsigned>(lock); ++i)
    if (heldLocks[i]) return true;
  return false;
}

// Called before the thread waits for the lock.
inline void checkLockOrder(Lock lock) {
  if constexpr (selfChecks) {
    const auto kind = static_cast<unsigned>(lock);
    const bool isLeaf = lock == Lock::leaf;
    if (heldLocks[kind] && !isLeaf) return;  // it takes the lock again
    if (const char* const held = heldLockFrom(isLeaf ? lock : static_cast<Lock>(kind + 1)))
      failSelfCheck("the %s is taken under the %s", lockNames[kind], held);
  }
}
inline void addHeldLock(Lock lock) {
  if (const auto kind = static_cast<unsigned>(lock); kind < countedLocks) heldLocks[kind]++;
}
inline void removeHeldLock(Lock lock) {
  if (const auto kind = static_cast<unsigned>(lock); kind < countedLocks) heldLocks[kind]--;
}

// For a lock that is released at the end of the scope.
class HeldLock {
 public:
  explicit HeldLock(Lock lock) : lock_(lock) { addHeldLock(lock); }
  ~HeldLock() { removeHeldLock(lock_); }
  HeldLock(const HeldLock&) = delete;
  HeldLock& operator=(const HeldLock&) = delete;

 private:
  Lock lock_;
};

// Other threads may wait for these locks between XLockDisplay and XUnlockDisplay, which keeps this thread from sending
// requests.
inline bool mayAskServer() { return !heldLockFrom(Lock::process); }
inline void assertMayAskServer() {
  if constexpr (selfChecks)
    if (const char* const held = heldLockFrom(Lock::process))
      failSelfCheck("a request is sent to the X server under the %s", held);
}
