// Long work on what belongs to the calling thread alone, in the middle of a call that holds the hardware lock: others
// go on drawing meanwhile. They may change any shared object, but free none that this context has bound.
#pragma once

#include "client/context/entry/locks.h"

// Does only the running call need the lock? Else a pause does nothing.
bool mayPauseLock(const ContextRecord* ctx);
// The same, and others wait for it.
bool othersWantLock(const ContextRecord* ctx);
// Lets go of the lock, and returns when one of this process's other threads that waited has got it.
void letOthersLock(ContextRecord* ctx);

class LockPause {
 public:
  explicit LockPause(ContextRecord* ctx) : ctx_(mayPauseLock(ctx) ? ctx : nullptr) {
    if (ctx_) tnxX11GLDRMUnlock(ctx_);
  }
  ~LockPause() {
    if (ctx_) tnxX11GLDRMLock(ctx_);
  }
  LockPause(const LockPause&) = delete;
  LockPause& operator=(const LockPause&) = delete;

 private:
  ContextRecord* ctx_;
};
