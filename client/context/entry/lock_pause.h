// Long work on what belongs to the calling thread alone, in the middle of a call that holds the hardware lock: others
// go on drawing meanwhile. They may change any shared object, but free none that this context has bound.
#pragma once

#include "client/context/entry/locks.h"

// False, and the lock stays: a caller further out counts on it, too, or there is none.
bool releaseLockOfCall(ContextRecord* ctx);

class LockPause {
 public:
  explicit LockPause(ContextRecord* ctx) : ctx_(releaseLockOfCall(ctx) ? ctx : nullptr) {}
  ~LockPause() {
    if (ctx_) tnxX11GLDRMLock(ctx_);
  }
  LockPause(const LockPause&) = delete;
  LockPause& operator=(const LockPause&) = delete;

 private:
  ContextRecord* ctx_;
};
